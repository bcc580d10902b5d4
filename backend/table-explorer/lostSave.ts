// What became of a save whose commit got no answer.
import { setTimeout as wait } from "node:timers/promises";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { ChangedTable } from "./changeGenerator/changeUtils.ts";
import { ChangedRows, type Key } from "./changedRows.ts";
import { explorerProviders } from "./explorerProviders.ts";
import type { RowEdit, Saved, SaveOutcome } from "./requests.ts";
import type { LeftRow, SaveNote } from "./saveNotes.ts";

/** Rows may be locked, and sessions take a while to end (ms). */
const patience = 5000;
const pause = 100;
/** A transaction is committed as a whole, so a few rows tell enough. */
const mostLeft = 50;

/** The rows to look for if the answer to the commit is lost. */
export function rowsToLookFor(edits: readonly RowEdit[], keys: ReadonlyMap<string, Key>, rows: Saved["rows"]): LeftRow[] {
    const values = new Map(rows.map((row) => [row.name, row.values]));
    const of = (does: RowEdit["does"]): LeftRow[] =>
        edits
            .filter((edit) => edit.does === does && (does === "delete" || values.has(edit.name)))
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
    if (begin) {
        await session.query(begin, { signal });
    }
    const now = await new ChangedRows(session, table, signal).readBack(new Map(left.map(({ name, key }) => [name, key])), true);
    const values = new Map(now.map((row) => [row.name, JSON.stringify(row.values)]));
    if (left.every((row) => values.get(row.name) === JSON.stringify(row.values))) {
        return { saved: together, unclear: [] };
    }
    // Oracle shows no row of an open transaction and doesn't wait for its end, so a missing one may still come.
    const areMissing = added.includes(left[0]!.name) && now.length === 0 && table.engine !== "oracle";
    return { saved: [], unclear: areMissing ? [] : added };
}

/** Without new rows it needn't be known: a row that was changed or deleted is compared before that happens again. */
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
