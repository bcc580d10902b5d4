import { orderByNeeds } from "../ddl/orderByNeeds.ts";
import { objectKey, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import { cloners } from "./cloners/index.ts";
import type { Cloner } from "./cloners/cloner.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { CloneOrder, CloneOutcome, ClonePart, CloneStep, TableName } from "./cloneTypes.ts";
import { databaseIdentity } from "./databaseIdentity.ts";
import { makeAndTell } from "./makeAndTell.ts";
import { chosenObjects, structureSteps } from "./structureSteps.ts";

/** In milliseconds. Progress is reported no more often than this. */
const tellEvery = 100;

/** In UTF-16 units. Messages show this much of a failed statement. */
const longestTold = 120;

/**
 * The server's codes for errors that only concern one table. The login may not be allowed to read it, or others may have dropped, altered or
 * locked it before it was copied. Its rows may also violate a check that reads a table whose rows are copied later. Without a snapshot, SQL
 * Server returns a row twice if it moves in the meantime.
 */
const ofOneTable = /^(?:(?:22|23|42|3F)...|55P03|1054|1142|1143|1146|1205|1222|1412|207|208|229|230|547|2601|2627|3961)$/;

const keyOf = ({ schema, name }: TableName): string => JSON.stringify([schema, name]);

const isTable = (object: SchemaObject): object is Table => object.kind === "table";

/** Tables that others refer to come first, because some actions of foreign keys are refused before all tables exist. */
const inOrder = (tables: readonly Table[]): Table[] =>
    orderByNeeds(tables, ({ schema, foreignKeys }) =>
        foreignKeys.map(({ targetSchema, targetTable }) =>
            objectKey({ kind: "table", schema: targetSchema || schema, name: targetTable, signature: "" }),
        ),
    );

/**
 * Copies a database: first the objects that the rows need, then the rows, then keys, indexes and everything that reacts to changes. Finally
 * compares the two. Rejects if it can't finish. The caller then decides whether to remove the incomplete copy.
 */
export async function cloneDatabase(
    order: CloneOrder,
    send: (part: ClonePart) => Promise<void>,
    signal: AbortSignal,
): Promise<CloneOutcome> {
    const { engine } = order.source.connection;
    const open = await cloners[engine]?.();
    if (!open) {
        throw new Error("A database of this engine can't be cloned yet.");
    }
    signal.throwIfAborted();
    await send({ is: "step", step: "reading" });
    const cloner = await open(order);
    const cancel = (): void => cloner.cancel();
    signal.addEventListener("abort", cancel);
    try {
        const outcome = await clone(cloner, order, send, signal);
        signal.throwIfAborted();
        return outcome;
    } finally {
        signal.removeEventListener("abort", cancel);
        await cloner.close();
    }
}

async function clone(
    cloner: Cloner,
    { source, copy, tables: choices, withRights }: CloneOrder,
    send: (part: ClonePart) => Promise<void>,
    signal: AbortSignal,
): Promise<CloneOutcome> {
    const { engine } = source.connection;
    const begin = async (step: CloneStep): Promise<void> => {
        signal.throwIfAborted();
        await send({ is: "step", step });
    };
    const { chosen, notes } = chosenObjects(engine, cloner.schema.objects, choices);
    const { beforeRows, afterRows, missing } = structureSteps(engine, chosen);
    const places = new Map(choices.map((table, place) => [keyOf(table), place]));
    const tables = chosen
        .filter(isTable)
        .filter(({ options }) => !("foreign" in options))
        .toSorted((one, other) => (places.get(keyOf(one)) ?? Infinity) - (places.get(keyOf(other)) ?? Infinity) || 0);
    const withoutRows = new Set(choices.filter(({ take }) => take === "structure").map(keyOf));
    const hasRows = (table: TableName): boolean => !withoutRows.has(keyOf(table));
    /** Tables whose rows couldn't be read, with the reason. */
    const unread = new Map<string, string>();

    await begin("structure");
    await makeAndTell(copy, send, () => cloner.make(chosen, tables.filter(hasRows)));
    await send({ is: "identified", identity: await databaseIdentity(copy) });
    await cloner.run(beforeRows);
    await cloner.prepare?.();

    await begin("rows");
    const waiting = inOrder(tables).filter(hasRows);
    for (const table of waiting) {
        signal.throwIfAborted();
        const { schema, name } = table;
        let toldAt = 0;
        let rows = 0;
        const tell = async (state: "waiting" | "copying" | "copied"): Promise<void> => {
            toldAt = Date.now();
            await send({ is: "copying", table: { schema, name }, rows, state });
        };
        await tell("copying");
        const hadFailed = unread.delete(keyOf(table));
        await cloner
            .copyRows(table, async (copied) => {
                signal.throwIfAborted();
                rows = copied;
                if (Date.now() - toldAt > tellEvery) {
                    await tell("copying");
                }
            })
            .catch((error: unknown) => {
                signal.throwIfAborted();
                if (!(error instanceof StatementError && ofOneTable.test(error.code ?? ""))) {
                    throw error;
                }
                // A single table shouldn't ruin the complete copy. It is tried again after the others.
                if (!hadFailed) {
                    waiting.push(table);
                }
                unread.set(keyOf(table), `Its rows couldn't be copied: ${error.message}`);
                rows = 0;
            });
        await tell(unread.has(keyOf(table)) ? "waiting" : "copied");
    }

    await begin("keys");
    const problems: string[] = [];
    for (const text of afterRows) {
        signal.throwIfAborted();
        // A single broken view shouldn't ruin the complete copy.
        await cloner.run([text]).catch((error: Error) => {
            signal.throwIfAborted();
            problems.push(`${error.message}: ${text.length > longestTold ? `${text.slice(0, longestTold)}…` : text}`);
        });
    }
    problems.push(...(await cloner.finish(chosen)));
    if (withRights) {
        problems.push(...(await cloner.grant()));
    }

    await begin("checking");
    for (const table of tables) {
        signal.throwIfAborted();
        const { schema, name } = table;
        const difference = unread.get(keyOf(table));
        const check = await cloner.check(table, hasRows(table) && difference === undefined);
        await send({ is: "checked", table: { schema, name }, check: { ...check, ...(difference !== undefined && { difference }) } });
    }
    return { notes: [...problems, ...missing, ...notes] };
}
