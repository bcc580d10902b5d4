// Determines the outcome of a save whose commit got no response.
import { setTimeout as wait } from "node:timers/promises";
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

/** The rows to check if the response to the commit is lost. */
export function rowsToLookFor(edits: readonly RowEdit[], keys: ReadonlyMap<string, Key>, rows: Saved["rows"]): LeftRow[] {
    const values = new Map(rows.map((row) => [row.name, row.values]));
    const of = (does: RowEdit["does"]): LeftRow[] =>
        edits
            .filter((edit) => edit.does === does && (does === "delete" || values.has(edit.name)))
            .slice(0, mostLeft)
            .map(({ name, key }) => ({ name, key: keys.get(name) ?? key, values: values.get(name) }));
    const added = of("insert");
    // An update alone proves nothing if it left the row as it was, such as 5.0 for 5.00.
    const stillUsed = new Set([...keys.values()].map(nameOf));
    return added.length > 0 ? added : [...of("update"), ...of("delete").filter(({ key }) => !stillUsed.has(nameOf(key)))];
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
    if (!sent || sent.left.length === 0) {
        return { saved, unclear: sent?.added ?? [] };
    }
    const session = await open();
    try {
        return await look(session, table, sent);
    } catch {
        return { saved, unclear: sent.added };
    } finally {
        await session.close();
    }
}
