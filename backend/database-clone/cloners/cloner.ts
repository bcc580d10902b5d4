import type { AskRows } from "../../catalogQuery.ts";
import type { DatabaseSchema, SchemaObject, Table } from "../../metaInfo/schemaModel.ts";
import { askSession } from "../../metaInfo/askSession.ts";
import type { EngineSession } from "../../sessions/engineSession.ts";
import type { CloneOrder, TableCheck } from "../cloneTypes.ts";

/** Copies one database of an engine. */
export interface Cloner {
    /** As it is at the moment that all rows are from. */
    schema: DatabaseSchema;
    /**
     * Makes the empty database. It fails, and changes nothing, when there is one of this name, or when it can be known that the
     * copy wouldn't come to its end.
     */
    make(objects: readonly SchemaObject[], withRows: readonly Table[]): Promise<void>;
    /** Runs statements in the copy. */
    run(statements: readonly string[]): Promise<void>;
    /** Before the first rows. */
    prepare?(): Promise<void>;
    /** `told` is called with the number of rows that are in. */
    copyRows(table: Table, told: (rows: number) => Promise<void>): Promise<void>;
    /** Sets what counts to where it stands. Answers what couldn't be done, as sentences. */
    finish(objects: readonly SchemaObject[]): Promise<string[]>;
    /** Gives the rights to those who have them on the original. Answers what couldn't be done. */
    grant(): Promise<string[]>;
    /** Of a table that came without rows only the copy counts. */
    check(table: Table, withRows: boolean): Promise<TableCheck>;
    /** Asks the servers to stop. What runs rejects then. */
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
export const sumsDiffer = "Same count, other values";

/** What two counts and sums say of a table. */
export function compareSums(original: readonly unknown[] | undefined, copy: readonly unknown[] | undefined): TableCheck {
    const [count, sum] = original ?? [];
    const [rows, own] = copy ?? [];
    if (count !== rows) {
        return { rows: Number(rows), difference: countsDiffer(count) };
    }
    return { rows: Number(rows), ...(sum !== own && { difference: sumsDiffer }) };
}

/** Runs what may fail without taking the clone along. */
export async function tryEach(
    texts: readonly string[],
    run: (text: string) => Promise<unknown>,
    told: (text: string) => string,
): Promise<string[]> {
    const notes: string[] = [];
    for (const text of texts) {
        await run(text).catch((error: Error) => notes.push(`${told(text)}: ${error.message}`));
    }
    return notes;
}
