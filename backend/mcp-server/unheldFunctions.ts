import type { BackendSession } from "../sessions/backendSession.ts";

/** What these do, in C or another language without bounds, no transaction that may only read holds back: some even delete rows. */
const question = `
    select distinct p.proname from pg_catalog.pg_proc p join pg_catalog.pg_language l on l.oid = p.prolang
    where p.provolatile = 'v' and l.lanname <> 'internal' and not l.lanpltrusted`;

/** They are only new each time. */
const harmless = /^(?:UUID_GENERATE|GEN)_\w+$/;

/** Those of PostgreSQL's functions that a query can't be trusted with, among names in capitals. */
export async function unheldFunctions(session: BackendSession, calls: readonly string[], signal: AbortSignal): Promise<string[]> {
    const known = new Set((await session.rows(question, { signal })).map(([name]) => String(name).toUpperCase()));
    return calls.filter((name) => known.has(name) && !harmless.test(name));
}
