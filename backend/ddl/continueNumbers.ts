import type { EngineId } from "../../language/engines.ts";
import { quotedText, textInSql } from "../../language/sqlTexts.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { Column } from "../metaInfo/schemaModel.ts";

const calls: Partial<Record<EngineId, RegExp>> = {
    mssql: /^\(*NEXT VALUE FOR ((?:\[(?:[^\]]|\]\])+\]\.?)+)/i,
    pgsql: /^nextval\(('(?:[^']|'')+')/,
    mysql: /^\(*nextval\(((?:`(?:[^`]|``)+`|[^`()])+)\)/i,
    oracle: /^\s*((?:"[^"]+"|[\w$#]+)(?:\.(?:"[^"]+"|[\w$#]+))?)\.(?:nextval|"NEXTVAL")\s*$/i,
};

/** Oracle can only move a sequence number by number. Otherwise, it would commit. */
const mostSkipped = 1_000_000;

/**
 * The sequence that numbers a column's new rows, as `continueNumbers` expects it. It doesn't always belong to the column. Texts such as
 * ORD-17 don't say how far a sequence is, so text columns have none. `path` is the table's, as written in a statement.
 */
export function sequenceOf(
    engine: EngineId,
    path: string,
    { name, type, value }: Pick<Column, "name" | "type" | "value">,
): string | undefined {
    if (engine === "pgsql" && value.from === "identity") {
        return `pg_get_serial_sequence(${quotedText("pgsql", path)}, ${quotedText("pgsql", name)})`;
    }
    if (engine === "oracle" && value.from === "identity") {
        const names = Array.from(path.matchAll(/"([^"]+)"|[^".]+/g), ([plain, quoted]) => quotedText("oracle", quoted ?? plain));
        const [table, owner = "sys_context('USERENV', 'CURRENT_SCHEMA')"] = names.toReversed();
        return `(SELECT '"' || i.owner || '"."' || i.sequence_name || '"' FROM all_tab_identity_cols i
            WHERE i.owner = ${owner} AND i.table_name = ${table} AND i.column_name = ${quotedText("oracle", name)})`;
    }
    const called = value.from === "default" ? calls[engine]?.exec(value.expression)?.[1] : undefined;
    if (called === undefined || engineTypes[engine].toCanonical(type).kind === "text") {
        return undefined;
    }
    return engine === "oracle" ? quotedText("oracle", called) : called;
}

/** Whether the last number in the rows is at or beyond another one, in the direction in which the sequence counts. */
const reaches = (number: string): string => `(last - ${number}) * sign(seqincrement) >= 0`;

/**
 * Moves a sequence past the numbers in a column, so that the next generated number is free. It never moves back, because other tables may
 * use it, too. Numbers beyond its limits are ignored. `path` and `column` are as written in a statement, and so is `sequence` in MariaDB and
 * SQL Server. In PostgreSQL and Oracle, `sequence` is its path as a literal, or an expression that finds it.
 */
export function continueNumbers(engine: "pgsql" | "mysql" | "mssql" | "oracle", sequence: string, path: string, column: string): string[] {
    if (engine === "oracle") {
        return [
            [
                "DECLARE counter VARCHAR2(300); highest NUMBER; reached NUMBER;",
                "PROCEDURE go_on IS BEGIN EXECUTE IMMEDIATE 'SELECT ' || counter || '.NEXTVAL FROM dual' INTO reached; END;",
                `BEGIN SELECT ${sequence} INTO counter FROM dual;`,
                `SELECT MAX(${column}) INTO highest FROM ${path};`,
                "go_on;",
                `FOR skipped IN 1 .. ${mostSkipped} LOOP`,
                `EXIT WHEN highest IS NULL OR reached >= highest OR highest - reached > ${mostSkipped};`,
                "go_on;",
                "END LOOP;",
                "IF reached < highest THEN",
                `RAISE_APPLICATION_ERROR(-20000, 'its sequence is at ' || reached || ', and the highest number is ' || highest);`,
                "END IF; END;",
            ].join("\n"),
        ];
    }
    if (engine === "mssql") {
        const named = textInSql("mssql", sequence);
        // The server only accepts a literal number. Few sequences count down.
        const text = [
            `DECLARE @next nvarchar(max) = (SELECT N'ALTER SEQUENCE ' + ${named} + N' RESTART WITH ' + CONVERT(nvarchar(40), CONVERT(bigint, highest) + step)`,
            "FROM (SELECT CONVERT(bigint, current_value) AS last, CONVERT(bigint, increment) AS step, CONVERT(bigint, maximum_value) AS most",
            `FROM sys.sequences WHERE object_id = OBJECT_ID(${named})) AS counter`,
            `CROSS APPLY (SELECT MAX(${column}) AS highest FROM ${path} AS filled WHERE ${column} < counter.most) AS numbers`,
            "WHERE step > 0 AND highest >= last); EXEC (@next)",
        ].join("\n");
        // In a scope of its own, since a script may do this for several sequences.
        return [`EXEC (${textInSql("mssql", text)})`];
    }
    const rows = (limits: string): string => `FROM ${path} AS filled WHERE ${column} BETWEEN ${limits}`;
    if (engine === "mysql") {
        // The server only accepts a literal number, and never moves a sequence back.
        const within = rows("counter.minimum_value AND counter.maximum_value");
        const last = `IF(increment < 0, (SELECT MIN(${column}) ${within}), (SELECT MAX(${column}) ${within}))`;
        const text = quotedText("mysql", `DO SETVAL(${sequence}, `);
        return [
            `SET @next = (SELECT CONCAT(${text}, CAST(${last} AS SIGNED), ')') FROM ${sequence} AS counter)`,
            "EXECUTE IMMEDIATE COALESCE(@next, 'DO 0')",
        ];
    }
    const last = `(CASE WHEN counter.seqincrement > 0 THEN max(${column}) ELSE min(${column}) END)::bigint AS last`;
    const known = /^'([^]+)'$/.exec(sequence)?.[1]!.replaceAll("''", "'");
    // Without its path, only `nextval` tells whether an unused sequence was restarted at a later number. This may skip one number.
    const isTaken =
        known === undefined
            ? `coalesce(${reaches("pg_sequence_last_value(seqrelid) - seqincrement")}, CASE WHEN ${reaches("seqstart")} THEN ${reaches("nextval(seqrelid)")} END)`
            : `(SELECT ${reaches("last_value - CASE WHEN is_called THEN seqincrement ELSE 0 END")} FROM ${known})`;
    return [
        `SELECT setval(seqrelid, last) FROM pg_sequence AS counter, LATERAL (SELECT ${last} ${rows("counter.seqmin AND counter.seqmax")}) AS numbers WHERE seqrelid = ${sequence}::regclass AND ${isTaken}`,
    ];
}
