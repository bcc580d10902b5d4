/*
 * Asks for the table names in one session, which an abort cancels and `finally` closes even when
 * the query fails.
 */
import { askSession } from "../metaInfo/askSession.ts";
import { job } from "../processes/job.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import type { NewDatabase } from "./cloneTypes.ts";
import type { FoundTables } from "./requests.ts";

/** The newest tables come first. */
const tables = `
    select table_name, unix_timestamp(create_time) * 1000 from information_schema.tables where table_schema = ?
    order by create_time desc, table_name`;

/** Lists the tables in a database of MySQL. */
export default job(async ({ server, name }: NewDatabase, _: unknown, signal): Promise<FoundTables> => {
    const session = await openEngineSession(server, () => {});
    signal.addEventListener("abort", () => session.cancel());
    try {
        const found = await askSession(session)({ text: tables, parameters: [name] });
        // The first row has the newest creation time, in milliseconds. Without tables, or with a
        // time of null, this becomes 0 and `latest` is left out of the result.
        const latest = Number(found[0]?.[1] ?? 0);
        return { names: found.map(([table]) => String(table)), ...(latest > 0 && { latest }) };
    } finally {
        await session.close();
    }
});
