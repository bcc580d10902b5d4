// Determines the outcome of a save whose commit got no response.
import { setTimeout as wait } from "node:timers/promises";
import { encodeApart } from "../result-cache/sqliteTypeEncoding.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { ChangedTable } from "./changeGenerator/changeUtils.ts";
import { ChangedRows, nameOf, type Key } from "./changedRows.ts";
import { explorerProviders } from "./explorerProviders.ts";
import type { RowEdit, Saved, SaveOutcome } from "./requests.ts";
import type { LeftRow, SaveNote } from "./saveNotes.ts";

/** Rows may be locked, and sessions may take a while to end (ms). */
const patience = 5000;
const pause = 100;
/** A transaction is committed as a whole, so it is enough to check a few rows. */
const mostLeft = 50;

/** The part of a value that the window shows. */
const shownPart = (value: string | null): string | Uint8Array | null => value && encodeApart(value).shown;

/**
 * The rows to check if the response to the commit is lost. An updated row proves nothing if it looks the same as before: only the end of a
 * long value may have changed, or the database may have stored 5.0 as 5.00 again.
 */
export function rowsToLookFor(
    { columns }: Pick<ChangedTable, "columns">,
    edits: readonly RowEdit[],
    keys: ReadonlyMap<string, Key>,
    rows: Saved["rows"],
): LeftRow[] {
    const values = new Map(rows.map((row) => [row.name, row.values]));
    const stillUsed = new Set([...keys.values()].map(nameOf));
    const isProof = ({ name, does, key, before }: RowEdit): boolean => {
        const now = values.get(name);
        if (does === "delete") {
            return !stillUsed.has(nameOf(key));
        }
        const looksOther = (column: string, at: number): boolean => column in before && shownPart(before[column]!) !== shownPart(now![at]!);
        return now !== undefined && (does === "insert" || columns.some((column, at) => looksOther(column.name, at)));
    };
    const of = (does: RowEdit["does"]): LeftRow[] =>
        edits
            .filter((edit) => edit.does === does && isProof(edit))
            .slice(0, mostLeft)
            .map(({ name, key }) => ({ name, key: keys.get(name) ?? key, values: values.get(name) }));
    return [of("insert"), of("update"), of("delete")].find((left) => left.length > 0) ?? [];
}

async function look(
    session: BackendSession,
    table: ChangedTable,
    { together, added, left, session: lost }: Required<SaveNote>["sent"],
): Promise<SaveOutcome> {
    const { begin, lostSession } = explorerProviders[table.engine];
    const signal = AbortSignal.timeout(patience);
    if (lost !== undefined && lostSession) {
        while ((await session.rows(lostSession.end(lost), { signal })).length > 0) {
            await wait(pause, undefined, { signal });
        }
    }
    if (left.length === 0) {
        return { saved: [], unclear: added, isUnknown: true };
    }
    if (begin) {
        await session.query(begin, { signal });
    }
    const now = await new ChangedRows(session, table, signal).readBack(new Map(left.map(({ name, key }) => [name, key])), true);
    const values = new Map(now.map((row) => [row.name, JSON.stringify(row.values)]));
    if (left.every((row) => values.get(row.name) === JSON.stringify(row.values))) {
        return { saved: together, unclear: [] };
    }
    // Oracle doesn't show rows of an open transaction and doesn't wait for it to end, so a missing row may still appear.
    const areMissing = added.includes(left[0]!.name) && now.length === 0 && table.engine !== "oracle";
    return { saved: [], unclear: areMissing ? [] : added };
}

/**
 * If no rows were added, the outcome doesn't have to be certain, since changed and deleted rows are compared before they are saved again.
 */
export async function findOutcome(
    { saved, sent }: SaveNote,
    table: ChangedTable,
    open: () => Promise<BackendSession>,
): Promise<SaveOutcome> {
    // Even if there is nothing to check, the lost session may still lock the rows.
    if (!sent || (sent.left.length === 0 && sent.session === undefined)) {
        return { saved, unclear: sent?.added ?? [], isUnknown: sent !== undefined };
    }
    const session = await open();
    try {
        return await look(session, table, sent);
    } catch {
        return { saved, unclear: sent.added, isUnknown: true };
    } finally {
        await session.close();
    }
}
