import { setTimeout as wait } from "node:timers/promises";
import type { Target } from "./connections/savedConnection.ts";
import { askSession } from "./metaInfo/askSession.ts";
import type { EngineSession, OpenSession } from "./sessions/engineSession.ts";
import { openEngineSession } from "./sessions/openEngineSession.ts";

/**
 * Production servers often limit how long a query may take, and how long a session may wait. Copying a large table takes longer, and so does
 * waiting for the other side. Not every version has each setting.
 */
const pgsqlSettings = (isLocal: boolean): string => `
    select set_config(s.name, value, ${isLocal}) from (values ('extra_float_digits', '3'), ('intervalstyle', 'postgres'),
        ('bytea_output', 'hex'), ('lc_monetary', 'C'), ('statement_timeout', '0'), ('transaction_timeout', '0'),
        ('idle_in_transaction_session_timeout', '0'), ('idle_session_timeout', '0')) s (name, value)
        join pg_settings p on lower(p.name) = s.name`;
/** How long resetting a session may take (ms). */
const resetLimit = 2000;
/** Some servers that speak this protocol don't have these variables. */
const mysqlPatience = "set session wait_timeout = 86400 /*M!100101 , max_statement_time = 0 */ /*!50708 , max_execution_time = 0 */";

/**
 * Opens a session whose values are sent to another database as text. The same value has the same text in all such sessions, regardless of
 * the servers' settings. Times with a time zone are in UTC, since some zones repeat an hour each year.
 */
export const openExactSession: OpenSession = async ({ connection, ...target }, onLost): Promise<EngineSession> => {
    const { engine, readOnly } = connection;
    const own: Target = { ...target, connection: { ...connection, timeZone: "+00:00" }, eachTransaction: pgsqlSettings(true) };
    const session = await openEngineSession(own, onLost);
    const ask = askSession(session);
    try {
        if (engine === "pgsql" && !readOnly) {
            await ask({ text: pgsqlSettings(false) });
            const close = session.close.bind(session);
            session.close = async () => {
                // A connection pooler may give the session to others, who would have its search path and no time limits. If a query is still
                // running, closing ends it.
                await Promise.race([ask({ text: "reset all" }), wait(resetLimit)]).catch(() => {});
                await close();
            };
        }
        await (engine === "mysql" && ask({ text: mysqlPatience }).catch(() => {}));
        return session;
    } catch (error) {
        await session.close();
        throw error;
    }
};
