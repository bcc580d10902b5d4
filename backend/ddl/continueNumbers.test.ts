/*
 * Checks that a sequence hands out a free number once the statements from `continueNumbers` have
 * run over rows inserted with explicit numbers. Each case builds a database, reads the column back
 * through `openSchemaFetcher`, and passes it to `sequenceOf` and then `continueNumbers`. The
 * Oracle cases need no server: they feed a trigger's body through `triggerNumbers` into
 * `sequenceOf`.
 */
import { afterAll, expect, test } from "vitest";
import { onMysql } from "../../tools/databaseServers.ts";
import { openTestDatabases } from "../../tools/testDatabases.ts";
import { openSchemaFetcher } from "../database-clone/schemaFetcher.ts";
import { continueNumbers, sequenceOf } from "./continueNumbers.ts";
import { triggerNumbers } from "./triggerNumbers.ts";

/**
 * Awaited before any test is registered, because the list of cases below depends on
 * `databases.engines`.
 */
const databases = await openTestDatabases();
afterAll(() => databases.end());

/** MySQL has no sequences. */
const both = onMysql ? (["pgsql"] as const) : (["pgsql", "mysql"] as const);
/** The sequence's options, the column's type, the numbers in the rows, what was done with the sequence before, and the next number. */
const cases: [options: string, type: string, rows: string[], before: string, next: string][] = [
    ["", "int", ["3", "9"], "", "10"],
    ["", "int", [], "", "1"],
    ["", "int", ["null"], "", "1"],
    ["start with 100", "int", ["3"], "", "100"],
    ["", "int", ["3"], "restart with 50", "50"],
    ["", "decimal(9,2)", ["9.00", "10.00"], "", "11"],
    ["increment by -1", "int", ["-1", "-7"], "", "-8"],
    ["increment by -1", "int", ["-1"], "", "-2"],
    ["increment by 5", "int", ["1", "7"], "", "12"],
    ["start with 9223372036854775806", "bigint", ["9223372036854775805"], "", "9223372036854775806"],
    ["maxvalue 100", "int", ["1000", "8", "-5"], "", "9"],
    ["maxvalue 9 cycle", "int", ["9"], "", "1"],
    ["", "varchar(99)", ["'ORD-17'", "'1); DROP TABLE numbered'"], "", "1"],
];

test.each(both.filter((engine) => databases.engines.includes(engine)).flatMap((engine) => cases.map((one) => [engine, ...one] as const)))(
    "%s: a sequence (%s) continues after the %s numbers %j (%s) with %s",
    async (engine, options, type, rows, before, next) => {
        const call = engine === "pgsql" ? "nextval('counter')" : "nextval(counter)";
        // Compares the arrays by identity, so each case gets its own database name even where the
        // contents are equal, as with the two `["3"]`.
        const name = `numbers_${cases.findIndex((one) => one[2] === rows)}`;
        // The columns are named like columns of the catalogs that `continueNumbers` queries, so an
        // unqualified `seqmin` there would read this table instead of the sequence's limits.
        const connection = await databases.make(engine, name, [
            `create sequence counter ${options}`,
            `create table filled (minimum_value ${type} default ${call}, seqmin int)`,
            ...rows.map((row) => `insert into filled (minimum_value) values (${row})`),
            ...(before ? [`alter sequence counter ${before}`] : []),
        ]);
        const fetcher = await openSchemaFetcher(await databases.targetOf(connection));
        const table = fetcher.schema.objects.find((object) => object.kind === "table")!;
        await fetcher.session.close();
        const column = table.columns[0]!;
        const sequence = sequenceOf(engine, "filled", column);
        await databases.within(connection, async (ask) => {
            // A text column has no sequence here, so nothing runs and the first number stays 1.
            for (const text of sequence === undefined ? [] : continueNumbers(engine, sequence, "filled", column.name)) {
                await ask({ text });
            }
            // With an increment of 5 and the rows 1 and 7, the sequence is set to 7, so this call
            // returns 12.
            expect(await ask({ text: `select ${call}` })).toEqual([[next]]);
        });
    },
);

test.each([
    ["begin select emp_seq.nextval into :new.id from dual; end;", "ID", `'"HR"."EMP_SEQ"'`],
    ['BEGIN IF :NEW."Id" IS NULL THEN :NEW."Id" := app."Seq".NEXTVAL; END IF; END;', "Id", `'"APP"."Seq"'`],
    ["begin :new.id := nvl(:new.id, emp_seq.nextval); end;", "ID", `'"HR"."EMP_SEQ"'`],
])("Oracle: the sequence in the trigger %j is found", async (body, name, sequence) => {
    // The stub gives the same row for every question. A sequence without an owner gets HR, and
    // unquoted names become upper case.
    const [[column, expression] = []] = await triggerNumbers(async () => [["HR", body]], "HR", "EMP");
    expect(column).toBe(name);
    expect(sequenceOf("oracle", "HR.EMP", { name, type: "NUMBER", value: { from: "default", expression: expression! } })).toBe(sequence);
});
