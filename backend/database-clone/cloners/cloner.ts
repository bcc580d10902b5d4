import type { AskRows } from "../../catalogQuery.ts";
import type { DatabaseSchema, SchemaObject, Table } from "../../metaInfo/schemaModel.ts";
import { askSession } from "../../metaInfo/askSession.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import type { Cell, EngineSession } from "../../sessions/engineSession.ts";
import type { CloneOrder, TableCheck } from "../cloneTypes.ts";

/** Copies a database of one engine. */
export interface Cloner {
    /** The structure as of the same moment as the rows. */
    schema: DatabaseSchema;
    /**
     * Creates the empty database. Fails without changing anything if the name is already taken, or if the copy is known to be impossible.
     */
    make(objects: readonly SchemaObject[], withRows: readonly Table[]): Promise<void>;
    /** Runs statements in the copy. */
    run(statements: readonly string[]): Promise<void>;
    /** Called before the first rows are copied. */
    prepare?(): Promise<void>;
    /** `told` is called with the number of rows copied so far. */
    copyRows(table: Table, told: (rows: number) => Promise<void>): Promise<void>;
    /** Sets sequences and counters to their current positions. Returns what couldn't be done, as sentences. */
    finish(objects: readonly SchemaObject[]): Promise<string[]>;
    /** Grants the same rights as on the original. Returns what couldn't be done. */
    grant(): Promise<string[]>;
    /** For a table that was copied without rows, only the copy is counted. */
    check(table: Table, withRows: boolean): Promise<TableCheck>;
    /** Asks the servers to stop. Running operations then reject. */
    cancel(): void;
    close(): Promise<void>;
}

export type OpenCloner = (order: CloneOrder) => Promise<Cloner>;

/** One side of a clone. */
export interface Side {
    session: EngineSession;
    ask: AskRows;
}

export const sideOf = (session: EngineSession): Side => ({ session, ask: askSession(session) });

export const countsDiffer = (original: unknown): string =>
    `${Number(original).toLocaleString("en")} ${original === "1" ? "row" : "rows"} in the original`;
export const sumsDiffer = "Same number of rows, but different values";

/** Compares the row counts and checksums of a table. */
function compareSums(original: readonly unknown[] | undefined, copy: readonly unknown[] | undefined): TableCheck {
    const [count, sum] = original ?? [];
    const [rows, own] = copy ?? [];
    if (count !== rows) {
        return { rows: Number(rows), difference: countsDiffer(count) };
    }
    return { rows: Number(rows), ...(sum !== own && { difference: sumsDiffer }) };
}

/** Compares both sides. Others may have altered or dropped the original since it was copied. */
export async function compareSides(original: Promise<Cell[][]>, copy: Promise<Cell[][]>): Promise<TableCheck> {
    const [found, [other]] = await Promise.all([
        original.catch((error: unknown) => {
            if (error instanceof StatementError) {
                return error;
            }
            throw error;
        }),
        copy,
    ]);
    return found instanceof StatementError
        ? { rows: Number(other![0]), difference: `The original can't be compared: ${found.message}` }
        : compareSums(found[0], other);
}

/** Runs statements that may fail without ending the clone. */
export async function tryEach<Item>(
    items: readonly Item[],
    run: (item: Item) => Promise<unknown>,
    told: (item: Item) => string,
): Promise<string[]> {
    const notes: string[] = [];
    for (const item of items) {
        await run(item).catch((error: Error) => notes.push(`${told(item)}: ${error.message}`));
    }
    return notes;
}
