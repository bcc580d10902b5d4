import type { EngineId } from "../../language/engines.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { ConnectError } from "../network/connectError.ts";
import type { EngineSession, OpenSession } from "./engineSession.ts";
import { engineSessions } from "./engineSessions.ts";

const setTimeZone: Partial<Record<EngineId, (zone: string) => string>> = {
    // As a text "+02:00" would be west of Greenwich.
    pgsql: (zone) => `set time zone ${/^[-+]/.test(zone) ? `interval '${zone}' hour to minute` : `'${zone}'`}`,
    mysql: (zone) => `set time_zone = '${zone}'`,
    oracle: (zone) => `alter session set time_zone = '${zone}'`,
};

async function apply(session: EngineSession, { engine, timeZone }: SavedConnection): Promise<void> {
    const set = setTimeZone[engine];
    if (!set || !timeZone) {
        return;
    }
    // "Europe/Berlin", "+02:00", "America/Argentina/Buenos_Aires": nothing that could end the text.
    const isZone = /^[\w/+: -]{1,64}$/.test(timeZone);
    const sink = { result: () => ({ add: () => undefined, end() {} }), message() {}, changed() {} };
    if (!isZone || !(await session.run({ text: set(timeZone) }, sink))) {
        await session.close();
        throw new ConnectError(
            "database",
            `The server knows no time zone "${timeZone}".`,
            "Give an offset in the connection's form, such as +02:00, or leave the server's own.",
        );
    }
}

/** Opens a session with what the connection wants for all its sessions. */
export async function openSession<Session extends EngineSession>(
    open: (...given: Parameters<OpenSession>) => Promise<Session>,
    ...[target, onLost]: Parameters<OpenSession>
): Promise<Session> {
    const session = await open(target, onLost);
    await apply(session, target.connection);
    return session;
}

/** Opens a session of the connection's engine. */
export const openEngineSession: OpenSession = async (target, onLost) =>
    openSession<EngineSession>(await engineSessions[target.connection.engine](), target, onLost);
