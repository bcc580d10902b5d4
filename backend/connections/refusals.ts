import type { EngineId } from "../../language/engines.ts";
import { errorOf } from "../../desktop/openQuestions.ts";
import type { Failure } from "../../desktop/requests.ts";
import type { ConnectionStep, Remedy } from "../connection-diagnostics/connectionDiagnosticsServiceTypes.ts";

interface Refusal {
    /** Matched against the server's error code and message. */
    sign: RegExp;
    step: ConnectionStep;
    what: string;
    advice: string;
    remedies?: Remedy[];
    /**
     * Whether the problem may disappear by itself. Only then may Pelquin retry: after a wrong password, that could lock the user's account.
     */
    passes?: true;
}

export const withEncryption: Remedy = { label: "Connect with encryption", change: { tls: "verify" } };

const wrongPassword = { step: "sign-in", what: "The server refused the user or the password.", advice: "Type both again." } as const;
const unknownDatabase = {
    step: "database",
    what: "The server has no such database.",
    advice: "Check its name, or leave it empty.",
} as const;
const closedDatabase = {
    step: "database",
    what: "This user isn't allowed to open the database.",
    advice: "Leave the name empty, or ask the server's administrator for access.",
} as const;
const full = {
    step: "sign-in",
    what: "The server accepts no more connections right now.",
    advice: "Try again when others have disconnected.",
    passes: true,
} as const;
const startingOrStopping = {
    step: "sign-in",
    what: "The server is starting or stopping.",
    advice: "Try again in a moment.",
    passes: true,
} as const;
const expired = {
    step: "sign-in",
    what: "The password has expired.",
    advice: "Set a new one with the server's own tools, then type it here.",
} as const;
const locked = { step: "sign-in", what: "This user is locked.", advice: "The server's administrator can unlock it." } as const;

/** The server accepted the connection, but didn't answer before the driver gave up. */
const silent = {
    sign: /timeout expired|query_wait_timeout|\bETIMEDOUT\b|\bETIMEOUT\b|NJS-510|ORA-12170/,
    step: "sign-in",
    what: "The server accepts the connection, but doesn't answer.",
    advice: "It may be overloaded or have stopped working. Ask its administrator to check it.",
    passes: true,
} as const;

/** Proxies and container ports accept connections even if the server behind them is down. */
const hungUp = {
    sign: /\bECONNRESET\b|\bEPIPE\b|PROTOCOL_CONNECTION_LOST|socket hang up|terminated unexpectedly|server login has been failing|NJS-50[01]|NJS-521/,
    step: "sign-in",
    what: "The connection was closed during sign-in.",
    advice: "The server may be starting, or down behind a proxy. Try again in a moment.",
    passes: true,
} as const;

const otherKind = {
    sign: /received invalid response|Received unexpected \w+ message|Unable to process incoming packet/,
    step: "sign-in",
    what: "Another kind of server answered.",
    advice: "Check the port, and the kind of the connection.",
} as const;

/** The servers' reasons for refusing a session. The first match counts. PgBouncer gives all of its own reasons the code 08P01. */
const refusals = {
    pgsql: [
        { sign: /28P01|authentication failed|empty password/, ...wrongPassword },
        {
            sign: /pg_hba[^]*no encryption|SSL required/,
            step: "sign-in",
            what: "The server doesn't accept connections by this user without encryption.",
            advice: "Try it with encryption. If that fails, its administrator can allow the user in pg_hba.conf.",
            remedies: [withEncryption],
        },
        {
            sign: /pg_hba/,
            step: "sign-in",
            what: "The server doesn't accept connections by this user from this computer.",
            advice: "Its administrator can allow them in pg_hba.conf.",
        },
        { sign: /28000/, ...wrongPassword },
        {
            sign: /3D000|no such database|database "[^]*" does not exist/,
            ...unknownDatabase,
            // If no database is given, the server looks for one with the user's name.
            advice: "Enter the name of an existing database. Almost every server has one called postgres.",
            remedies: [{ label: "Connect to postgres", change: { database: "postgres" } }],
        },
        { sign: /42501/, ...closedDatabase },
        { sign: /53300|max_client_conn/, ...full },
        { sign: /57P03/, ...startingOrStopping },
    ],
    mysql: [
        { sign: /ER_BAD_DB_ERROR|\b1049\b/, ...unknownDatabase },
        { sign: /ER_DBACCESS_DENIED_ERROR|\b1044\b/, ...closedDatabase },
        { sign: /ER_ACCESS_DENIED|\b1045\b|\b1698\b/, ...wrongPassword },
        {
            sign: /ER_HOST_(NOT_PRIVILEGED|IS_BLOCKED)|\b1130\b|\b1129\b/,
            step: "sign-in",
            what: "The server doesn't accept connections from this computer.",
            advice: "Its administrator can allow them for this user.",
        },
        { sign: /ER_CON_COUNT|ER_TOO_MANY_USER_CONNECTIONS|ER_USER_LIMIT_REACHED|\b1040\b|\b1203\b|\b1226\b/, ...full },
        { sign: /ER_SERVER_SHUTDOWN|ER_SERVER_OFFLINE_MODE|\b1053\b|\b3032\b/, ...startingOrStopping },
        {
            sign: /ER_SECURE_TRANSPORT_REQUIRED|\b3159\b/,
            step: "sign-in",
            what: "The server only accepts encrypted connections.",
            advice: "Turn on encryption for this connection.",
            remedies: [withEncryption],
        },
        { sign: /ER_MUST_CHANGE_PASSWORD|\b1820\b|\b1862\b/, ...expired },
        { sign: /ACCOUNT_HAS_BEEN_LOCKED|\b3118\b|\b4151\b/, ...locked },
    ],
    mssql: [
        {
            sign: /\b4064\b|Cannot open user default database/,
            step: "database",
            what: "This user's default database can't be opened.",
            advice: "Enter the name of another one. Every server has one called master.",
            remedies: [{ label: "Connect to master", change: { database: "master" } }],
        },
        {
            // The server doesn't say which of the two it is.
            sign: /\b4060\b|Cannot open database/,
            step: "database",
            what: "The server has no such database, or this user isn't allowed to open it.",
            advice: "Check its name, leave it empty, or ask the server's administrator for access.",
        },
        {
            sign: /\b(?:40613|40197|40501|49918|49919|49920)\b/,
            step: "database",
            what: "The database isn't available at the moment.",
            advice: "Azure may be starting or moving it. Try again in a minute.",
            passes: true,
        },
        { sign: /\b18470\b|\b18486\b/, ...locked },
        { sign: /\b18487\b|\b18488\b/, ...expired },
        {
            sign: /\b(?:18401|18451|18461)\b/,
            step: "sign-in",
            what: "The server only lets administrators in at the moment.",
            advice: "It may be starting or being updated. Try again later.",
            passes: true,
        },
        { sign: /\b109(?:28|29|36)\b/, ...full },
        {
            // The server's message only speaks of the domain, even after a wrong password.
            sign: /\b18452\b/,
            ...wrongPassword,
            advice: "Type the domain, the user and the password again. If they are right, the server may not trust this domain.",
        },
        {
            sign: /Login failed for user ''/,
            step: "sign-in",
            what: "The user name is missing.",
            advice: "Signing in as the current Windows user isn't possible. Enter a SQL Server login, or DOMAIN\\user and its password.",
        },
        {
            sign: /\b18456\b|ELOGIN|Login failed/,
            ...wrongPassword,
            // The latter is the default after an installation, and the server doesn't tell.
            advice: "Type both again. If they are right, enter the database, too: in Azure, many users exist in only one. Or the server may only accept Windows users.",
        },
    ],
    oracle: [
        { sign: /ORA-01017|ORA-1017|ORA-01005/, ...wrongPassword },
        {
            sign: /ORA-1251[49]|ORA-12505|NJS-51[78]/,
            step: "database",
            what: "The server has no such service.",
            advice: `Ask its administrator for the service name. "lsnrctl services" lists all of them.`,
        },
        {
            sign: /NJS-533/,
            step: "tls",
            what: "The server requires Oracle's own encryption, which Pelquin doesn't support.",
            advice: "Ask its administrator for a port with TLS, or to make that encryption optional.",
        },
        {
            sign: /NJS-138/,
            step: "sign-in",
            what: "This version of Oracle Database is too old.",
            advice: "Pelquin needs version 12.1 or later.",
        },
        {
            sign: /NJS-116/,
            step: "sign-in",
            what: "The server has stored this user's password in an old form that Pelquin doesn't support.",
            advice: "Set the password again with the server's own tools, even to the same one. If that doesn't help, ask its administrator.",
        },
        { sign: /ORA-28000/, ...locked },
        { sign: /ORA-28001|ORA-28002/, ...expired },
        {
            sign: /ORA-01045/,
            step: "sign-in",
            what: "This user isn't allowed to open sessions.",
            advice: "Its administrator can grant CREATE SESSION.",
        },
        { sign: /ORA-00020|ORA-00018|ORA-12516|ORA-12520/, ...full },
        {
            sign: /ORA-02391/,
            step: "sign-in",
            what: "This user has as many sessions as the server allows.",
            advice: "Close other tabs or programs that use it, or ask the administrator for a higher SESSIONS_PER_USER.",
            passes: true,
        },
        { sign: /ORA-0103[34]|ORA-01109|ORA-12526|ORA-12528/, ...startingOrStopping },
    ],
    sqlite: [],
} satisfies Record<EngineId, Refusal[]>;

/** Returns the meaning of a server's refusal, if it is known. `said` is its code and message. */
export const refusalOf = (engine: EngineId, said: string): Refusal | undefined =>
    [...(refusals[engine] as Refusal[]), silent, hungUp, otherKind].find(({ sign }) => sign.test(said));

/** Explains why no session could be opened, in the same words as the connection form. Unknown errors keep the driver's message. */
export function explainedFailure(engine: EngineId, error: unknown): Error {
    const { message, kind, code, category } = error as Failure;
    // Errors on the way to the server are already explained.
    const refusal = category === undefined ? refusalOf(engine, `${code ?? ""} ${message}`) : undefined;
    return refusal
        ? errorOf({ message: `${refusal.what} ${refusal.advice}`, kind, code, category: refusal.passes ? "busy" : refusal.step })
        : (error as Error);
}

/** Whether another password could help. */
export const isWrongPassword = (engine: EngineId, said: string): boolean => refusalOf(engine, said)?.what === wrongPassword.what;
