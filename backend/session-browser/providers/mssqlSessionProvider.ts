/*
 * Lists the sessions of SQL Server or Azure SQL Database, shows which of them wait for whose
 * locks, and can end one. Listing starts with a query that finds the login's rights and limits how
 * long the connection waits for locks; the rights decide whether later queries cover other
 * sessions. Waits are read first, then the names of the locked objects, then the sessions, and
 * session numbers join the three. Ending a session needs both its number and its login time, as
 * the list gave them.
 */
import { nameInSql } from "../../../language/sqlNames.ts";
import { quotedText, textInSql } from "../../../language/sqlTexts.ts";
import { askCatalog, catalogQuery, type AskRows, type CatalogQuery } from "../../catalogQuery.ts";
import { waitOf } from "../mssqlWaits.ts";
import { azureStateGrant, hasDatabaseRight, isHiddenState } from "../../mssqlStateRights.ts";
import { mssqlNow, mssqlSecondsSince } from "../../mssqlTimes.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { rollingBack, secondsIn, shownStatement, stillWaiting, type SessionProvider } from "../sessionProvider.ts";
import { readsList, type LackingRight, type ServerSession, type SessionLock, type SessionWait } from "../sessionTypes.ts";
import { buildLocksQuery } from "./mssqlLocksQuery.ts";

/** The engine edition of Azure SQL Database. It has its own rights, since nobody can see the whole server there. */
const azureDatabase = "5";

/** The statement of a batch that is running. Offsets count UTF-16 bytes; -1 is the end of the batch. */
const runningStatement = `SUBSTRING(t.text, COALESCE(r.statement_start_offset, 0) / 2 + 1, CASE WHEN COALESCE(r.statement_end_offset, -1) <= 0
    THEN DATALENGTH(t.text) ELSE (r.statement_end_offset - r.statement_start_offset) / 2 + 1 END)`;

/** The last statements of idle sessions are in a view for which newer versions require a separate right. */
const textsOf = (knowsLast: boolean): string =>
    `${
        knowsLast ? "LEFT JOIN sys.dm_exec_connections AS c ON c.session_id = s.session_id AND c.parent_connection_id IS NULL" : ""
    } OUTER APPLY sys.dm_exec_sql_text(${knowsLast ? "COALESCE(r.sql_handle, c.most_recent_sql_handle)" : "r.sql_handle"}) AS t`;

/**
 * The server gives the numbers of ended sessions to new ones, so the login time completes a
 * session's identity. The list returns this text and end compares it, so both have to use this one
 * expression.
 */
const started = "CONVERT(nvarchar(30), s.login_time, 126)";

/** The server's own sessions have no program name, but a task. */
const program = `CASE WHEN s.is_user_process = 1 THEN s.program_name COLLATE DATABASE_DEFAULT ELSE r.command COLLATE DATABASE_DEFAULT END`;

/**
 * Names for the thirteen selected columns, in order. sessionValues fills the first eleven; a query
 * that uses it has to add transactionSeconds and statement itself.
 */
const sessionColumns = "id started user program host database seconds isRunning waitType isReader isOfServer transactionSeconds statement";
/**
 * The seconds count from the start of the running request, else from the end of the last one, else
 * from the login. A last end of 1900-01-01 counts as no time, so NULLIF removes it. A session that
 * is being killed shows its progress, such as 40 % done, in place of a wait type.
 */
const sessionValues = `s.session_id, ${started}, s.login_name, ${program}, s.host_name, DB_NAME(s.database_id),
    ${mssqlSecondsSince("COALESCE(r.start_time, NULLIF(s.last_request_end_time, '19000101'), s.login_time)")}, CASE WHEN r.session_id IS NULL THEN 0 ELSE 1 END,
    CASE WHEN r.command = N'KILLED/ROLLBACK' THEN CONCAT(N'${rollingBack}, ', CAST(r.percent_complete AS int), N' % done') ELSE r.wait_type END, CASE WHEN s.session_id = @@SPID THEN 1 ELSE 0 END,
    1 - CAST(s.is_user_process AS int)`;

/** Latches have holders, too, but only for milliseconds, and nobody can end them. */
const isLockWait = "w.wait_type LIKE N'LCK[_]%' AND w.blocking_session_id IS NOT NULL AND w.blocking_session_id <> w.session_id";

const queries = {
    about: catalogQuery(
        "at login edition maySeeServer maySeePerformance maySeeDatabase user",
        // A transaction that changes a table locks its names. The list must show sessions that wait for such a lock, not wait with them.
        `SET LOCK_TIMEOUT 1000;
        SELECT ${mssqlNow}, SUSER_SNAME(), CAST(SERVERPROPERTY('EngineEdition') AS int),
            HAS_PERMS_BY_NAME(NULL, NULL, 'VIEW SERVER STATE'), HAS_PERMS_BY_NAME(NULL, NULL, 'VIEW SERVER PERFORMANCE STATE'),
            ${hasDatabaseRight("VIEW DATABASE STATE")}, USER_NAME()`,
    ),
    // A session without a request keeps its row through the left join. Its offsets are then NULL,
    // so the whole last batch is shown, up to the limit. With offsets 20 and 58, the statement
    // starts at character 20 / 2 + 1 = 11 and has (58 - 20) / 2 + 1 = 20 characters. The server's
    // own sessions are listed just when they wait for a lock or hold up someone who does.
    sessions: (knowsLast: boolean) =>
        catalogQuery(
            sessionColumns,
            `SELECT ${sessionValues},
            (SELECT ${mssqlSecondsSince("MIN(a.transaction_begin_time)")} FROM sys.dm_tran_session_transactions AS st
                JOIN sys.dm_tran_active_transactions AS a ON a.transaction_id = st.transaction_id WHERE st.session_id = s.session_id AND st.is_user_transaction = 1),
            LEFT(${runningStatement}, ${shownStatement})
        FROM sys.dm_exec_sessions AS s LEFT JOIN sys.dm_exec_requests AS r ON r.session_id = s.session_id ${textsOf(knowsLast)}
        WHERE s.is_user_process = 1 OR EXISTS (SELECT 1 FROM sys.dm_os_waiting_tasks AS w
            WHERE s.session_id IN (w.session_id, w.blocking_session_id) AND ${isLockWait}) ORDER BY s.session_id`,
        ),
    /** The list for a login that can only see its own sessions, or not what they do. */
    ownSession: catalogQuery(
        sessionColumns,
        `SELECT ${sessionValues}, NULL, NULL FROM sys.dm_exec_sessions AS s LEFT JOIN sys.dm_exec_requests AS r ON r.session_id = s.session_id
        WHERE s.is_user_process = 1 ORDER BY s.session_id`,
    ),
    /** Shows whether the login may read the views about what sessions do. */
    tasks: catalogQuery("session", "SELECT TOP (1) w.session_id FROM sys.dm_os_waiting_tasks AS w"),
    // Threads of a parallel plan wait for their own session. Those waits are left out.
    waits: catalogQuery(
        "waiting blocking milliseconds resource",
        `SELECT w.session_id, w.blocking_session_id, MAX(w.wait_duration_ms), MIN(w.resource_description) FROM sys.dm_os_waiting_tasks AS w
        WHERE ${isLockWait} GROUP BY w.session_id, w.blocking_session_id`,
    ),
    /** The databases in which a session has locks, or in which any session is waiting for one. */
    lockedDatabases: (condition: string) =>
        catalogQuery(
            "name",
            `SELECT DISTINCT DB_NAME(l.resource_database_id) FROM sys.dm_tran_locks AS l WHERE l.resource_type <> N'DATABASE' AND ${condition}`,
        ),
    /** A distributed transaction without a session can only be ended by this name. */
    orphans: catalogQuery(
        "name",
        "SELECT DISTINCT CONVERT(nvarchar(36), l.request_owner_guid) FROM sys.dm_tran_locks AS l WHERE l.request_session_id = -2",
    ),
    // Takes the number first and returns a function of knowsLast, the form that askForTexts needs.
    // The number becomes part of the SQL text, so it must not be passed as the ID's text.
    statement: (id: number) => (knowsLast: boolean) =>
        catalogQuery(
            "text",
            `SELECT ${runningStatement} FROM sys.dm_exec_sessions AS s LEFT JOIN sys.dm_exec_requests AS r ON r.session_id = s.session_id
            ${textsOf(knowsLast)} WHERE s.session_id = ${id}`,
        ),
    // Starts from the running requests, so a sleeping session gives no row. The offsets pick the
    // plan of the current statement out of the batch.
    plan: (id: number) =>
        catalogQuery(
            "plan",
            `SELECT p.query_plan FROM sys.dm_exec_requests AS r
            CROSS APPLY sys.dm_exec_text_query_plan(r.plan_handle, r.statement_start_offset, r.statement_end_offset) AS p WHERE r.session_id = ${id}`,
        ),
};

const orphanId = "-2";

/** Holders of locks that have no session, and why they can't be ended like one. */
const noSessions: Record<string, { program: string; stays: string }> = {
    [orphanId]: {
        program: "distributed transaction without a session",
        stays: "It no longer has a session. KILL with its own name ends it.",
    },
    "-3": { program: "transaction that is still being recovered", stays: "It disappears when the database is fully online again." },
};

const kindWords: Record<string, string> = { KEY: "row", RID: "row", PAGE: "page", HOBT: "part", OBJECT: "table" };

/**
 * An empty result means that the lock has no named object. Callers then fall back to the resource
 * description or to the database's name.
 */
const pathOf = ({ schema, object }: { schema: string; object: string }): string => (object === "" ? "" : `${schema}.${object}`);

type Lock = Record<"session" | "kind" | "mode" | "isWaiting" | "schema" | "object" | "count", string> & { database: string };

/** The server's error numbers for what it refuses. */
const refusals = { kill: "6102", gone: "6106", lockedNames: "1222" };

/** Leaves out databases that the login may not enter, and those where someone has locked the names. */
async function locksOf(ask: AskRows, of: { session: number } | "waiting"): Promise<{ locks: Lock[]; closed: string[]; locked: string[] }> {
    const condition = of === "waiting" ? "l.request_status NOT LIKE N'GRANT%'" : `l.request_session_id = ${of.session}`;
    const locks: Lock[] = [];
    const closed: string[] = [];
    const locked: string[] = [];
    // Each database has its own query, so one that refuses or times out costs just its own locks
    // and the loop goes on with the next.
    for (const { name } of await askCatalog(ask, queries.lockedDatabases(condition))) {
        try {
            const found = await askCatalog(ask, buildLocksQuery(name, of));
            locks.push(...found.map((lock) => ({ ...lock, database: name })));
        } catch (error) {
            if (!(error instanceof StatementError)) {
                throw error;
            }
            // Error 1222 means that the lock timeout from the about query ran out, after 1000 ms.
            // That query therefore has to run on the same connection before this function. Other
            // errors from the server count as a database that the login can't enter.
            (error.code === refusals.lockedNames ? locked : closed).push(name);
        }
    }
    return { locks, closed, locked };
}

/**
 * The row of the about query. HAS_PERMS_BY_NAME returns NULL for a right that the server doesn't
 * know, so the rights have to be tested for "1" and not for "0".
 */
interface About {
    login: string;
    user: string;
    edition: string;
    maySeeServer: string;
    maySeePerformance: string;
    maySeeDatabase: string;
}

/** Rights on the whole server can only be granted in master. */
const serverGrant = (right: string, login: string): string => `USE master;\nGRANT ${right} TO ${nameInSql("mssql", login)};`;

/**
 * Checks the declared rights first and then tries a view, since a login can pass the first test
 * and still be refused. Undefined means that nothing is missing.
 */
async function findLacking(ask: AskRows, about: About): Promise<LackingRight | undefined> {
    const { login, user, edition, maySeeServer, maySeePerformance, maySeeDatabase } = about;
    const isAzure = edition === azureDatabase;
    if (isAzure ? maySeeDatabase !== "1" : maySeeServer !== "1" && maySeePerformance !== "1") {
        return {
            text: `The login ${login} can only see its own sessions.`,
            hidesWaits: true,
            grant: isAzure ? `GRANT VIEW DATABASE STATE TO ${nameInSql("mssql", user)};` : serverGrant("VIEW SERVER STATE", login),
        };
    }
    try {
        await askCatalog(ask, queries.tasks);
        return undefined;
    } catch (error) {
        if (!isHiddenState(error)) {
            throw error;
        }
        return { text: `The login ${login} can't see what other sessions are doing.`, hidesWaits: true, grant: azureStateGrant(login) };
    }
}

/** Runs `query` with the last statements of idle sessions, or without them if the login may not see them. */
async function askForTexts<Column extends string>(
    ask: AskRows,
    query: (knowsLast: boolean) => CatalogQuery<Column>,
): Promise<{ rows: Record<Column, string>[]; knowsLast: boolean }> {
    // The refusal itself is the test for the missing right. It leads to one more attempt without
    // the last statements, whose errors go to the caller. knowsLast lets list tell the user what
    // is missing.
    try {
        return { rows: await askCatalog(ask, query(true)), knowsLast: true };
    } catch (error) {
        if (!isHiddenState(error)) {
            throw error;
        }
        return { rows: await askCatalog(ask, query(false)), knowsLast: false };
    }
}

const modeWords: Record<string, string> = {
    S: "shared",
    U: "to be changed",
    X: "exclusive",
    IS: "reads rows",
    IU: "will change rows",
    IX: "changes rows",
    "Sch-S": "keeps its definition",
    "Sch-M": "changes its definition",
};

/**
 * Three exclusive KEY locks become "3 rows, exclusive (X)". A lock on a table has no count, so IX
 * on OBJECT becomes "changes rows (IX)".
 */
function heldBy({ kind, mode, count }: Lock): string {
    const words = modeWords[mode] ? `${modeWords[mode]} (${mode})` : mode;
    const what = kindWords[kind] ?? kind.toLowerCase();
    return kind === "OBJECT" ? words : `${count} ${what}${count === "1" ? "" : "s"}, ${words}`;
}

const first = async <Column extends string>(ask: AskRows, query: CatalogQuery<Column>): Promise<Record<Column, string> | undefined> =>
    (await askCatalog(ask, query))[0];

export const mssqlSessionProvider: SessionProvider = {
    // Otherwise the list itself would keep an administrator from dropping, renaming or restoring the connection's database. Azure refuses this.
    begin: "USE master",
    async list(ask) {
        // Runs before everything else: its rights choose the queries, and locksOf depends on its
        // lock timeout. It selects without a table, so there is a row and the ! holds.
        const about = (await first(ask, queries.about))!;
        const lackingRight = await findLacking(ask, about);
        const seesOthers = !lackingRight;
        const waitRows = !seesOthers ? [] : await askCatalog(ask, queries.waits);
        const { locks } = waitRows.length > 0 ? await locksOf(ask, "waiting") : { locks: [] };
        const seen = waitRows.map(({ waiting, blocking, milliseconds, resource }): SessionWait => {
            // The lock supplies the name and kind of the object. It can be absent, for example if
            // the wait ended between the two queries or its database is closed to the login.
            const lock = locks.find(({ session }) => session === waiting);
            const object =
                lock && `${kindWords[lock.kind] ?? lock.kind.toLowerCase()} ${lock.kind === "OBJECT" ? "" : "of "}${pathOf(lock)}`;
            // A named lock gives "row of dbo.Orders" or "table dbo.Orders". Otherwise the first
            // word of the resource description is used, so "keylock hobtid=7 dbid=5" gives
            // "keylock". A wait of 2500 ms becomes 2.5 seconds.
            return {
                waiting,
                blocking,
                object: lock && pathOf(lock) !== "" ? object! : resource.split(" ", 1)[0]!,
                seconds: Number(milliseconds) / 1000,
            };
        });
        // Sessions are read after the waits, so that stillWaiting can compare the waits with a
        // later state. For ownSession, knowsLast says nothing, but lackingRight comes first below.
        const { rows, knowsLast } = await askForTexts(ask, seesOthers ? queries.sessions : () => queries.ownSession);
        const waits = stillWaiting(seen, new Map(rows.map(({ id, isRunning }) => [id, isRunning === "1"])));
        const waiting = new Set(waits.map((wait) => wait.waiting));
        const lacking =
            lackingRight
            ?? (knowsLast
                ? undefined
                : {
                      text: `The login ${about.login} can't see the last statements of sleeping sessions.`,
                      hidesWaits: false,
                      grant: serverGrant("VIEW SERVER SECURITY STATE", about.login),
                  });
        // A session with several requests at once has a row for each.
        const sessions = new Map<string, ServerSession>();
        // The first row of a session wins, and later ones are skipped. A session in a lock wait
        // gets no waitsFor, since waits already describes it. For the reader's own session,
        // readsList takes precedence.
        for (const { id, started, user, program, host, database, statement, ...row } of rows) {
            const isWaiting = waiting.has(id);
            if (!sessions.has(id)) {
                sessions.set(id, {
                    id,
                    started,
                    user,
                    program,
                    host,
                    database,
                    statement,
                    does: isWaiting ? "waits" : row.isRunning === "1" ? "runs" : "sleeps",
                    seconds: secondsIn(row.seconds),
                    transactionSeconds: secondsIn(row.transactionSeconds),
                    ...(!isWaiting && row.waitType !== "" && { waitsFor: waitOf(row.waitType) }),
                    ...(row.isReader === "1"
                        ? { stays: readsList }
                        : row.isOfServer === "1" && { stays: "It belongs to the server itself and can't be ended." }),
                });
            }
        }
        // Adds an entry for blockers that have no session, so that waits can point to something in
        // the list. Several waits for -2 share one entry, with a KILL line for each transaction
        // name.
        for (const { blocking } of waits) {
            const holder = noSessions[blocking];
            if (holder && !sessions.has(blocking)) {
                const names = blocking === orphanId ? await askCatalog(ask, queries.orphans) : [];
                sessions.set(blocking, {
                    id: blocking,
                    started: "",
                    user: "",
                    host: "",
                    database: "",
                    does: "sleeps",
                    statement: names.map(({ name }) => `KILL ${quotedText("mssql", name)};`).join("\n"),
                    ...holder,
                });
            }
        }
        return { sessions: [...sessions.values()], waits, at: Number(about.at), ...(lacking && { lacks: lacking }) };
    },
    async details(ask, { id }) {
        const session = Number(id);
        const about = (await first(ask, queries.about))!;
        if (await findLacking(ask, about)) {
            return { statement: "", locks: [], locksNote: "This login can't see them." };
        }
        const [statement] = (await askForTexts(ask, queries.statement(session))).rows;
        const { locks, closed, locked } = await locksOf(ask, { session });
        const notes = [
            closed.length > 0 && `It also has locks in ${closed.join(", ")}, which this login can't access.`,
            locked.length > 0 && `Its locks in ${locked.join(", ")} can't be named right now because someone is changing tables there.`,
        ].filter(Boolean);
        return {
            statement: statement?.text ?? "",
            locks: locks.map((lock): SessionLock => ({
                object: pathOf(lock) || lock.database,
                held: heldBy(lock),
                isWaiting: lock.isWaiting === "1",
            })),
            ...(notes.length > 0 && { locksNote: notes.join(" ") }),
        };
    },
    plan: async (ask, { id }) => (await first(ask, queries.plan(Number(id))))?.plan || undefined,
    async end(ask, { id, started: since }) {
        const number = Number(id);
        try {
            // The check and the KILL are one batch, because the number alone may belong to a newer
            // session by now. The batch selects 1 after KILL and 0 if number and login time no
            // longer match.
            const [[wasThere] = []] = await ask({
                text: `IF EXISTS (SELECT 1 FROM sys.dm_exec_sessions AS s WHERE s.session_id = ${number} AND ${started} = ${textInSql("mssql", since)})
BEGIN
    KILL ${number};
    SELECT 1;
END
ELSE SELECT 0;`,
            });
            return { is: wasThere === "1" ? "ended" : "gone" };
        } catch (error) {
            // Two errors have a meaning here: 6106 says that the session ended in the meantime,
            // and 6102 that the login may not kill it. Everything else goes to the caller.
            if (!(error instanceof StatementError) || (error.code !== refusals.kill && error.code !== refusals.gone)) {
                throw error;
            }
            if (error.code === refusals.gone) {
                return { is: "gone" };
            }
            // The names are read only now, since just a refusal needs a grant. Azure SQL Database
            // grants to the database user, other servers to the login.
            const { login, user, edition } = (await first(ask, queries.about))!;
            return {
                is: "refused",
                text: error.message,
                grant:
                    edition === azureDatabase
                        ? `GRANT KILL DATABASE CONNECTION TO ${nameInSql("mssql", user)};`
                        : serverGrant("ALTER ANY CONNECTION", login),
            };
        }
    },
};
