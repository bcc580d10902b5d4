/*
 * Opens a session with the module of the connection's engine and then sets the schema and time
 * zone that the connection asks for. The caller receives the session only when the server has
 * accepted these settings. If it refuses one, the session is closed and the caller gets a
 * ConnectError with advice instead.
 */
import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { ConnectError } from "../network/connectError.ts";
import type { EngineSession, OpenSession } from "./engineSession.ts";
import { engineSessions } from "./engineSessions.ts";

/**
 * The zone goes into the SQL string without escaping, so it has to be checked before. For an
 * engine that isn't listed, the time zone setting has no effect.
 */
const setTimeZone: Partial<Record<EngineId, (zone: string) => string>> = {
    // In a plain string, PostgreSQL would read "+02:00" as west of Greenwich.
    pgsql: (zone) => `set time zone ${/^[-+]/.test(zone) ? `interval '${zone}' hour to minute` : `'${zone}'`}`,
    mysql: (zone) => `set time_zone = '${zone}'`,
    oracle: (zone) => `alter session set time_zone = '${zone}'`,
};

async function apply(session: EngineSession, { engine, timeZone, schema }: SavedConnection): Promise<void> {
    // Drops the server's own messages, as a refusal is reported through the ConnectError.
    const sink = { result: () => ({ add: () => undefined, end() {} }), message() {}, changed() {} };
    // An undefined `text` counts as refused without asking the server. The session is closed here
    // because the caller never gets hold of it.
    async function set(text: string | undefined, what: string, advice: string): Promise<void> {
        if (text === undefined || !(await session.run({ text }, sink))) {
            await session.close();
            throw new ConnectError("database", what, advice);
        }
    }
    if (engine === "oracle" && schema) {
        await set(
            `alter session set current_schema = ${quotedName("oracle", schema)}`,
            `The server has no schema "${schema}".`,
            "Choose another schema, or leave the field in the connection's settings empty to use the user's own.",
        );
    }
    const zoneText = setTimeZone[engine];
    if (zoneText && timeZone) {
        // Allows "Europe/Berlin", "+02:00" and "America/Argentina/Buenos_Aires", but no character that could end the SQL string.
        const isZone = /^[\w/+: -]{1,64}$/.test(timeZone);
        // With PostgreSQL, "+02:00" becomes `set time zone interval '+02:00' hour to minute`, and
        // "Europe/Berlin" becomes `set time zone 'Europe/Berlin'`. A zone with a quote fails the
        // check and gives the same error as an unknown one.
        await set(
            isZone ? zoneText(timeZone) : undefined,
            `The server doesn't know the time zone "${timeZone}".`,
            "In the connection's settings, enter an offset such as +02:00, or leave the field empty to use the server's time zone.",
        );
    }
}

/** Opens a session and applies the connection's settings for all its sessions. */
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
