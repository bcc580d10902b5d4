import type { EngineId } from "../../language/engines.ts";
import { describe, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import type { StatementError } from "../sessions/backendSession.ts";
import { planDesignerSave } from "../table-designer/designerSavePlan.ts";
import type { PlanServer } from "../table-designer/planServer.ts";
import { designOf } from "../table-designer/readDesign.ts";
import { isTable, type ChangeScope } from "./changeScope.ts";
import { historyTable } from "./schemaReading.ts";
import type { ChangeStep } from "./compareTypes.ts";
import type { ForeignKeyMoves } from "./foreignKeyMoves.ts";

/** PostgreSQL's error codes for types and schemas that don't exist. */
const isUnknownName: ReadonlySet<string> = new Set(["42704", "3F000"]);

interface TablePlans {
    /** The steps that give each table its new form. */
    steps: Map<Table, ChangeStep[]>;
    /** The steps that first remove references to objects that are about to be dropped. */
    loosening: Map<Table, ChangeStep[]>;
    /** Tables that can't be changed in this way, by their keys, with the reason. */
    impossible: Map<string, string>;
}

export async function tablePlans(
    engine: EngineId,
    { have, want, needsOf, altered, loosened, isStale }: ChangeScope,
    taken: ReadonlySet<string>,
    moves: readonly ForeignKeyMoves[],
    server: PlanServer,
): Promise<TablePlans> {
    const steps = new Map<Table, ChangeStep[]>();
    const loosening = new Map<Table, ChangeStep[]>();
    const impossible = new Map<string, string>();
    const keptSequences = new Set(
        [...have].flatMap(([key, { kind, schema, name }]) => (kind === "sequence" && want.has(key) ? `${schema}.${name}` : [])),
    );
    const keepsSequence = (sequence: string): boolean => keptSequences.has(sequence.replaceAll('"', ""));
    const onlyTable: PlanServer = {
        ...server,
        // The query may use something that only the script will create.
        count: (query) =>
            server.count(query).catch((error: unknown) => {
                if (isUnknownName.has((error as StatementError).code ?? "")) {
                    return undefined;
                }
                throw error;
            }),
        isOnlyTable: true,
        keepsSequence,
    };
    // SQL Server changes a history together with its table, and refuses to change it alone.
    const histories = new Set([...taken].flatMap((key) => altered.get(key)?.to.options[historyTable] ?? []));
    const own = [...altered].filter(
        ([key, { from }]) => (taken.has(key) || loosened.has(key)) && !histories.has(`${from.schema}.${from.name}`),
    );
    for (const [key, { from, to }] of own) {
        const { before = from.foreignKeys, after = to.foreignKeys } = moves.find(({ table }) => table === from) ?? {};
        // Inherited parts may already have been dropped with the parent's.
        const hasParent = engine === "pgsql" && needsOf(from).some((need) => altered.has(need));
        const start = { ...(loosened.get(key) ?? from), foreignKeys: before };
        const columns = to.columns.map((column) =>
            start.columns.some(({ name }) => name === column.was) ? column : (({ was: _was, ...fresh }) => fresh)(column),
        );
        try {
            if (loosened.has(key)) {
                const loose = await planDesignerSave(engine, designOf({ ...from, foreignKeys: before }), designOf(start), onlyTable);
                // Without warnings, because everything dropped here is restored later.
                loosening.set(
                    from,
                    loose.map(({ sql, does, about }) => ({ sql, does, about, key })),
                );
            }
            const changing = await planDesignerSave(engine, designOf(start), { ...to, columns, needs: [], foreignKeys: after }, onlyTable);
            steps.set(
                from,
                changing.map((step) => ({
                    ...step,
                    sql: hasParent ? step.sql.replace(/\bDROP (CONSTRAINT|INDEX) (?=\S+$)/, "DROP $1 IF EXISTS ") : step.sql,
                    key,
                    ...(isStale(step.sql) && { fails: "It uses a value that its type loses. Tick the table, too." }),
                })),
            );
        } catch (error) {
            impossible.set(key, `${(error as Error).message} It stays as it is.`);
        }
    }
    return { steps, loosening, impossible };
}

/** Adds the parents of tables that can't be changed, since they must stay, too. */
export function withTheirParents(
    impossible: ReadonlyMap<string, string>,
    { have, gone, needsOf }: ChangeScope,
    keyOf: (object: SchemaObject) => string,
): Map<string, string> {
    const all = new Map(impossible);
    const parents = new Set(
        [...impossible.keys()].flatMap((key) => needsOf(have.get(key)!)).filter((key) => isTable(have.get(key)) && gone.has(key)),
    );
    parents.forEach((key) => all.set(key, "Another table that can't be changed inherits its columns, so it stays as it is."));
    for (const { schema } of [...parents].map((key) => have.get(key)!)) {
        const key = keyOf({ ...describe("schema", "", schema), definition: "" });
        if (gone.has(key)) {
            all.set(key, "A table in it stays, so it stays, too.");
        }
    }
    return all;
}
