import type { EngineId } from "../language/engines.ts";
import { askSession } from "./metaInfo/askSession.ts";
import type { EngineSession, OpenSession } from "./sessions/engineSession.ts";
import { openEngineSession } from "./sessions/openEngineSession.ts";

const settings: Partial<Record<EngineId, string>> = {
    pgsql: `select set_config(name, value, false) from (values ('extra_float_digits', '3'), ('intervalstyle', 'postgres'),
        ('bytea_output', 'hex'), ('lc_monetary', 'C')) s (name, value)`,
};

/**
 * Opens a session whose values are sent to another database as text. The same value has the same text in all such sessions, regardless of
 * the servers' settings. Times with a time zone are in UTC, since some zones repeat an hour each year.
 */
export const openExactSession: OpenSession = async ({ connection, ...target }, onLost): Promise<EngineSession> => {
    const session = await openEngineSession({ ...target, connection: { ...connection, timeZone: "+00:00" } }, onLost);
    const text = settings[connection.engine];
    try {
        await (text && askSession(session)({ text }));
        return session;
    } catch (error) {
        await session.close();
        throw error;
    }
};
