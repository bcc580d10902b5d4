/*
 * Reads the sessions of MySQL and MariaDB servers, finds out who waits for whom, and ends a
 * session or its statement. lookAt collects what the server is and what the login may read, and
 * those facts choose the tables for the list and the details. The list joins waits for rows with
 * waits for tables, compares them with the session rows, and adds an entry for blocking
 * transactions that have no session. If something stays hidden, it also returns the statement or
 * setting that would show it. Ending a session first compares the server's start time with the
 * listed one, because session numbers begin again after a restart.
 */
import { accountInSql } from "../../../language/sqlTexts.ts";
import { askCatalog, catalogQuery, type AskRows } from "../../catalogQuery.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { rollingBack, secondsIn, shownStatement, stillWaiting, type SessionProvider } from "../sessionProvider.ts";
import { heldLock, tableLockWords, waitsForTables, wantedLocks, type TableLock } from "../mysqlTableLocks.ts";
import { readsList, type LackingRight, type ServerSession, type SessionLock, type SessionWait } from "../sessionTypes.ts";

/** Transactions have their times in the server's time zone, whatever this session's time zone is. */
const serverNow = "convert_tz(now(), @@session.time_zone, 'SYSTEM')";
const secondsSince = (time: string): string => `timestampdiff(second, ${time}, ${serverNow})`;

const transactionColumns = `${secondsSince("x.trx_started")}, x.trx_rows_modified`;
/** `isBlind` is whether nothing else shows that a session is waiting for a row. */
const stateOf = (state: string, seesAll: boolean, isBlind = false): string =>
    seesAll
        ? `case x.trx_state when 'ROLLING BACK' then '${rollingBack}' ${isBlind ? "when 'LOCK WAIT' then 'Waiting for row lock'" : ""} else ${state} end`
        : state;
/**
 * A left join, so that sessions without a transaction stay in the list. It is used only if seesAll
 * is true, because reading this table needs the PROCESS right and the whole query would fail
 * without it.
 */
const transactions = (id: string): string => `left join information_schema.innodb_trx x on x.trx_mysql_thread_id = ${id}`;

/**
 * A session that waits for a row also waits for everyone before it in the queue, so a few hundred sessions at one row make a hundred
 * thousand pairs. The pairs with the row's holder are enough. If nobody holds the row because they are all waiting for something else, one
 * of the sessions before it is named.
 */
function nearestWaits(table: string, of: Record<"waiting" | "blocking" | "wanted" | "held", string>): string {
    // q has the locks that someone is still waiting to get, so a pair whose blocking lock isn't in
    // q points to a real holder. Say A holds a row and B and C queue for it, giving the pairs B-A,
    // C-A and C-B. B's lock is in q, so C-B is dropped and the first part returns B-A and C-A.
    const waits = `${table} w left join (select distinct ${of.wanted} as id from ${table}) q on q.id = w.${of.held}`;
    // The second part takes the waiting transactions whose pairs are all in q, where min(q.id is
    // not null) is 1. One with a real holder gets 0 and comes from the first part alone, so UNION
    // ALL adds no duplicates. min then picks a single blocker.
    return `(select w.${of.waiting} as waiting, w.${of.blocking} as blocking, w.${of.wanted} as wanted from ${waits} where q.id is null
        union all select w.${of.waiting}, min(w.${of.blocking}), min(w.${of.wanted}) from ${waits}
        group by w.${of.waiting} having min(q.id is not null) = 1)`;
}
const newNearestWaits = nearestWaits("performance_schema.data_lock_waits", {
    waiting: "requesting_engine_transaction_id",
    blocking: "blocking_engine_transaction_id",
    wanted: "requesting_engine_lock_id",
    held: "blocking_engine_lock_id",
});
const oldNearestWaits = nearestWaits("information_schema.innodb_lock_waits", {
    waiting: "requesting_trx_id",
    blocking: "blocking_trx_id",
    wanted: "requested_lock_id",
    held: "blocking_lock_id",
});

/**
 * threads and processes both select these thirteen columns in this order, so list can use either
 * result in the same way. A change here needs the same change in both.
 */
const sessionColumns = "id user host database command isIdle seconds state statement program isReader transactionSeconds changedRows";

/** Replicas and programs that read the binary log have no statement, and wait most of the time. */
const idle = (info: string, state: string): string => `${info} is null and ${state} like '%waiting%'`;

const queries = {
    about: catalogQuery("at login version hasFigures", "select unix_timestamp(now(6)), current_user(), version(), @@performance_schema"),
    /** MySQL's times are whole seconds here. Both are taken at the start of the statement, so their difference is always the same. */
    started: (isNew: boolean) =>
        catalogQuery(
            "at",
            `select unix_timestamp() - variable_value from ${isNew ? "performance_schema" : "information_schema"}.global_status where variable_name = 'Uptime'`,
        ),
    readable: catalogQuery("name", "select lower(table_name) from information_schema.tables where table_schema = 'performance_schema'"),
    /** Fails without the right to see other users' sessions. */
    mayLook: catalogQuery("count", "select count(*) from information_schema.innodb_trx"),
    /** Includes programs and the last statements of idle sessions. */
    threads: (seesAll: boolean) =>
        catalogQuery(
            sessionColumns,
            `select t.processlist_id, t.processlist_user, t.processlist_host, t.processlist_db, t.processlist_command,
                ${idle("t.processlist_info", "t.processlist_state")}, t.processlist_time,
                ${stateOf("t.processlist_state", seesAll)}, left(coalesce(t.processlist_info, s.sql_text), ${shownStatement}), a.attr_value,
                t.processlist_id = connection_id(), ${seesAll ? transactionColumns : "null, null"}
            from performance_schema.threads t
            left join performance_schema.events_statements_current s on s.thread_id = t.thread_id and s.nesting_event_level = 0
            left join performance_schema.session_connect_attrs a on a.processlist_id = t.processlist_id and a.attr_name = 'program_name'
            ${seesAll ? transactions("t.processlist_id") : ""}
            where t.processlist_id is not null and t.processlist_command <> 'Daemon' and t.name <> 'thread/sql/event_scheduler' order by t.processlist_id`,
        ),
    // The fallback when the performance schema can't be used. It has no program names, and a
    // sleeping session has no statement, because processlist shows just the running one. isBlind
    // adds a state for InnoDB's LOCK WAIT, which would otherwise stay unnoticed when the waits
    // themselves can't be read.
    processes: (seesAll: boolean, isBlind: boolean) =>
        catalogQuery(
            sessionColumns,
            `select p.id, p.user, p.host, p.db, p.command, ${idle("p.info", "p.state")}, p.time, ${stateOf("p.state", seesAll, isBlind)}, left(p.info, ${shownStatement}), null, p.id = connection_id(),
                ${seesAll ? transactionColumns : "null, null"}
            from information_schema.processlist p ${seesAll ? transactions("p.id") : ""} where p.command <> 'Daemon' order by p.id`,
        ),
    /**
     * Where the locks are depends on the server: in the performance schema since MySQL 8, in the information schema before that and in
     * MariaDB.
     */
    newWaits: catalogQuery(
        "waiting blocking seconds kind object",
        `select r.trx_mysql_thread_id, b.trx_mysql_thread_id, ${secondsSince("r.trx_wait_started")}, l.lock_type, concat(l.object_schema, '.', l.object_name)
        from ${newNearestWaits} w
        join information_schema.innodb_trx r on r.trx_id = w.waiting
        join information_schema.innodb_trx b on b.trx_id = w.blocking
        left join performance_schema.data_locks l on l.engine_lock_id = w.wanted`,
    ),
    waits: catalogQuery(
        "waiting blocking seconds kind object",
        `select r.trx_mysql_thread_id, b.trx_mysql_thread_id, ${secondsSince("r.trx_wait_started")}, l.lock_type, replace(l.lock_table, '\`', '')
        from ${oldNearestWaits} w
        join information_schema.innodb_trx r on r.trx_id = w.waiting
        join information_schema.innodb_trx b on b.trx_id = w.blocking
        join information_schema.innodb_locks l on l.lock_id = w.wanted`,
    ),
    /** Everyone who has or wants a lock on something that a session is waiting for. */
    tableLocks: catalogQuery(
        "session kind object mode isWaiting seconds isByHand",
        `select t.processlist_id, m.object_type, concat_ws('.', m.object_schema, m.object_name), m.lock_type, m.lock_status <> 'GRANTED', t.processlist_time,
            coalesce(t.processlist_info, s.sql_text) regexp '^[[:space:]]*lock[[:space:]]'
        from (select distinct object_type, object_schema, object_name from performance_schema.metadata_locks where lock_status <> 'GRANTED') w
        join performance_schema.metadata_locks m on m.object_type = w.object_type and m.object_schema <=> w.object_schema and m.object_name <=> w.object_name
        join performance_schema.threads t on t.thread_id = m.owner_thread_id
        left join performance_schema.events_statements_current s on s.thread_id = t.thread_id and s.nesting_event_level = 0
        where t.processlist_id is not null`,
    ),
    ownTableLocks: catalogQuery(
        "kind object mode isWaiting",
        `select distinct m.object_type, concat_ws('.', m.object_schema, m.object_name), m.lock_type, m.lock_status <> 'GRANTED'
        from performance_schema.metadata_locks m join performance_schema.threads t on t.thread_id = m.owner_thread_id
        where t.processlist_id = ? and (m.object_type in ('TABLE', 'USER LEVEL LOCK') or m.lock_type in ('SHARED', 'EXCLUSIVE') or m.lock_type like 'BACKUP\\_FTWRL%')
        order by 1, 2, 3`,
    ),
    /** Whether the performance schema records locks on tables at all. */
    notesTableLocks: catalogQuery(
        "enabled",
        "select enabled = 'YES' from performance_schema.setup_instruments where name = 'wait/lock/metadata/sql/mdl'",
    ),
    hasLockInfo: catalogQuery(
        "count",
        "select count(*) from information_schema.plugins where plugin_name = 'METADATA_LOCK_INFO' and plugin_status = 'ACTIVE'",
    ),
    lockInfo: catalogQuery(
        "session mode kind schema object",
        "select thread_id, lock_mode, lock_type, table_schema, table_name from information_schema.metadata_lock_info",
    ),
    /** Prepared transactions, whose locks no longer have a session. */
    prepared: (isMariadb: boolean) => `xa recover ${isMariadb ? "format='SQL'" : "convert xid"}`,
    orphans: catalogQuery(
        "seconds changedRows isRollingBack",
        `select ${secondsSince("min(x.trx_started)")}, sum(x.trx_rows_modified), min(x.trx_state = 'ROLLING BACK')
        from information_schema.innodb_trx x where x.trx_mysql_thread_id = 0`,
    ),
    statement: catalogQuery("text", "select info from information_schema.processlist where id = ?"),
    lastStatement: catalogQuery(
        "text",
        `select s.sql_text from performance_schema.events_statements_current s join performance_schema.threads t on t.thread_id = s.thread_id
        where t.processlist_id = ? and s.nesting_event_level = 0`,
    ),
    newLocks: catalogQuery(
        "object kind mode status count",
        `select concat(l.object_schema, '.', l.object_name), l.lock_type, l.lock_mode, l.lock_status, count(*) from performance_schema.data_locks l
        join performance_schema.threads t on t.thread_id = l.thread_id where t.processlist_id = ?
        group by l.object_schema, l.object_name, l.lock_type, l.lock_mode, l.lock_status order by 1, 2, 3`,
    ),
    locks: catalogQuery(
        "object kind mode status count",
        `select replace(l.lock_table, '\`', ''), l.lock_type, l.lock_mode, if(x.trx_requested_lock_id = l.lock_id, 'WAITING', 'GRANTED'), count(*)
        from information_schema.innodb_locks l join information_schema.innodb_trx x on x.trx_id = l.lock_trx_id
        where x.trx_mysql_thread_id = ? group by 1, 2, 3, 4 order by 1, 2, 3`,
    ),
    lockCounts: catalogQuery(
        "tables rows",
        "select trx_tables_locked, trx_rows_locked from information_schema.innodb_trx where trx_mysql_thread_id = ?",
    ),
};

/** On Amazon's and Microsoft's managed servers, nobody may end the sessions of others, except with these procedures. */
const managedKills = { session: ["rds_kill", "az_kill"], statement: ["rds_kill_query", "az_kill_query"] };

/** The server's error numbers for what a login may not do. */
const refusals = { look: "1227", end: "1095", gone: "1094" };

const isRefusal = (error: unknown, ...codes: string[]): error is StatementError =>
    error instanceof StatementError && codes.includes(error.code ?? "");

type Row = Record<"id" | "state" | "statement" | "seconds", string>;

interface Server {
    at: number;
    /** When the server was started. */
    started: string;
    account: string;
    isMariadb: boolean;
    /** Whether the old tables of locks exist. */
    hasOldLocks: boolean;
    /** Whether the performance schema is on. */
    hasFigures: boolean;
    /** The tables of the performance schema that can be read while it is on. */
    readable: ReadonlySet<string>;
    /**
     * Whether the login may read innodb_trx, which also stands for seeing the sessions of other
     * users.
     */
    seesAll: boolean;
}

const startOf = async (ask: AskRows, version: string): Promise<string> => {
    // MariaDB and MySQL 5.0 to 5.6 are asked through the information schema, other servers through
    // the performance schema. The result is the start time in Unix seconds: a clock of 1000500 and
    // an uptime of 500 give 1000000. Without a row it is empty.
    const isNew = !version.includes("MariaDB") && !/^5\.[0-6]\./.test(version);
    return (await askCatalog(ask, queries.started(isNew)))[0]?.at ?? "";
};

async function lookAt(ask: AskRows): Promise<Server> {
    const [about] = await askCatalog(ask, queries.about);
    const { at, login, version } = about!;
    const hasFigures = about!.hasFigures === "1";
    // information_schema.tables leaves out tables that the login has no right on, so a name in
    // this list stands for a table that exists and that the login can reach.
    const readable = hasFigures ? await askCatalog(ask, queries.readable) : [];
    const isMariadb = version.includes("MariaDB");
    let seesAll = true;
    try {
        // The count is not used; what matters is whether the server refuses. Error 1227 means that
        // the PROCESS right is missing, and other errors end the call.
        await ask(queries.mayLook);
    } catch (error) {
        if (!isRefusal(error, refusals.look)) {
            throw error;
        }
        seesAll = false;
    }
    return {
        at: Number(at) * 1000,
        started: await startOf(ask, version),
        account: accountInSql(login),
        isMariadb,
        hasFigures,
        hasOldLocks: isMariadb || version.startsWith("5."),
        readable: new Set(readable.map(({ name }) => name)),
        seesAll,
    };
}

const toWait = (row: { waiting: string; blocking: string; seconds: string }, object: string): SessionWait => ({
    waiting: row.waiting,
    blocking: row.blocking,
    object,
    seconds: secondsIn(row.seconds),
});

/** The state of a session that waits for a lock outside InnoDB, or for a table to be closed by its readers. */
const waitsForTable = /^Waiting for (?:.*lock|table flush)|^User lock/i;

/** Whether the server names the sessions that wait for a row. Newer ones only do that in the performance schema. */
const seesRowWaits = ({ hasOldLocks, readable }: Server): boolean => hasOldLocks || readable.has("data_lock_waits");

/**
 * An empty result can mean that nobody waits or that the waits can't be read. lacks tells the two
 * apart with the same test, seesRowWaits. A TABLE lock on shop.orders is named "table
 * shop.orders", a record lock "row of shop.orders".
 */
async function rowWaits(ask: AskRows, server: Server): Promise<SessionWait[]> {
    const isTold = server.seesAll && seesRowWaits(server);
    const rows = isTold ? await askCatalog(ask, server.hasOldLocks ? queries.waits : queries.newWaits) : [];
    return rows.map((row) => toWait(row, `${row.kind === "TABLE" ? "table" : "row of"} ${row.object}`));
}

async function tableWaits(ask: AskRows, { readable, isMariadb }: Server, rows: readonly Row[]): Promise<SessionWait[]> {
    // The state text finds the waiting sessions but doesn't say who blocks them, so the holders
    // come from elsewhere. If no state matches, the lock tables aren't read at all.
    const waiting = rows.filter(({ state }) => waitsForTable.test(state));
    if (waiting.length === 0) {
        return [];
    }
    const told =
        readable.has("metadata_locks") && readable.has("events_statements_current") ? await askCatalog(ask, queries.tableLocks) : [];
    if (told.length > 0) {
        // Seconds are left out if they are empty, because Number("") would be 0 and look like a
        // wait that has just begun.
        const locks = told.map(({ isWaiting, isByHand, seconds, ...lock }): TableLock => ({
            ...lock,
            isWaiting: isWaiting === "1",
            isByHand: isByHand === "1",
            ...(seconds !== "" && { seconds: Number(seconds) }),
        }));
        return waitsForTables(locks);
    }
    // The plugin's rows are taken as locks that sessions have. What the waiting sessions want is
    // worked out by wantedLocks from their rows and the held locks, and waitsForTables needs both
    // together.
    if (isMariadb && (await askCatalog(ask, queries.hasLockInfo))[0]?.count === "1") {
        const held = (await askCatalog(ask, queries.lockInfo)).map(heldLock);
        const wanted = waiting.flatMap((row) => wantedLocks({ ...row, seconds: secondsIn(row.seconds) }, held));
        return waitsForTables([...held, ...wanted]);
    }
    // Here the blockers stay unknown. list notices sessions that wait by their state but have no
    // entry in waits, and asks missing for the reason.
    return [];
}

const withoutFigures = (what: string): readonly [text: string, setting: string] => [
    `The server only shows ${what} if its performance schema is on. Turn it on in the server's settings, then restart the server.`,
    "[mysqld]\nperformance_schema = ON",
];

/**
 * hidesWaits is false, because this is about the holders of table locks and not about waits for
 * rows.
 */
const lacking = (text: string, grant: string): LackingRight => ({ text, hidesWaits: false, grant });

/** What the server needs before it can show who has the locks on tables that others are waiting for. */
async function missing(ask: AskRows, { readable, isMariadb, hasFigures, account }: Server): Promise<LackingRight | undefined> {
    // The checks go from access to recording: first whether the login can read the tables, then
    // whether the server writes anything into them. setup_instruments is required as well, since
    // the second check reads it.
    if (hasFigures && !(readable.has("metadata_locks") && readable.has("setup_instruments"))) {
        return lacking("This login can't see who has locks on tables.", `GRANT SELECT ON performance_schema.* TO ${account};`);
    }
    if (hasFigures) {
        const [notes] = await askCatalog(ask, queries.notesTableLocks);
        return notes?.enabled === "0"
            ? lacking(
                  "The server doesn't record who has locks on tables. Once this is turned on, it only records new locks.",
                  "UPDATE performance_schema.setup_instruments SET ENABLED = 'YES' WHERE NAME = 'wait/lock/metadata/sql/mdl';",
              )
            : undefined;
    }
    return isMariadb
        ? (await askCatalog(ask, queries.hasLockInfo))[0]?.count === "0"
            ? lacking(
                  "The server needs a plugin to show who has locks on tables. The plugin comes with the server.",
                  "INSTALL SONAME 'metadata_lock_info';",
              )
            : undefined
        : lacking(...withoutFigures("who has locks on tables"));
}

/**
 * Returns the name of a prepared transaction as XA ROLLBACK needs it. The row has the format ID, the lengths of the two parts, and the name.
 * MariaDB writes it complete, and MySQL as the hexadecimal digits of both parts.
 */
function preparedName([format, length, , name]: readonly unknown[], isMariadb: boolean): string {
    if (isMariadb) {
        return String(name);
    }
    // Take MySQL's row 1, 3, 2, 0x6162637a7a: without 0x there are ten digits, the first part
    // takes 3 * 2 = 6 of them, and the result is X'616263',X'7a7a',1. The length counts bytes and
    // a byte has two digits, hence the doubling.
    const digits = String(name).replace(/^0x/i, "");
    const end = Number(length) * 2;
    return `X'${digits.slice(0, end)}',X'${digits.slice(end)}',${String(format)}`;
}

/** Takes the place of a session's number for a transaction that continues without one. */
const orphanId = "0";

/** Transactions without a session that others are waiting for: prepared ones, and those that the server is rolling back after a crash. */
async function orphans(ask: AskRows, isMariadb: boolean): Promise<ServerSession> {
    // The query has aggregates without GROUP BY, so it returns one row even if there are no
    // transactions. One entry stands for all of them: the time is that of the oldest, the changed
    // rows are a sum, and isRollingBack is true only if every one of them is rolling back.
    const [found] = await askCatalog(ask, queries.orphans);
    const isRollingBack = found?.isRollingBack === "1";
    let prepared: string[] = [];
    // XA RECOVER can need a right of its own. A refusal just leaves the names out, and stays then
    // tells the user how to find them.
    try {
        prepared = (await ask({ text: queries.prepared(isMariadb) })).map((row) => preparedName(row, isMariadb));
    } catch (error) {
        if (!(error instanceof StatementError)) {
            throw error;
        }
    }
    // With several prepared transactions, nothing here says which one has the lock, so all
    // rollbacks are offered under a comment line. Without a name, the statement is empty.
    const rollbacks = prepared.map((name) => `XA ROLLBACK ${name};`).join("\n");
    return {
        id: orphanId,
        started: "",
        user: "",
        program: isRollingBack ? "transaction that the server is rolling back" : "prepared transaction",
        host: "",
        database: "",
        does: "sleeps",
        seconds: secondsIn(found?.seconds ?? ""),
        transactionSeconds: secondsIn(found?.seconds ?? ""),
        changedRows: secondsIn(found?.changedRows ?? ""),
        statement: isRollingBack ? "" : prepared.length > 1 ? `-- One of these has the lock:\n${rollbacks}` : rollbacks,
        stays: isRollingBack
            ? "It ends by itself."
            : `It no longer has a session. XA COMMIT or XA ROLLBACK ends it${prepared.length === 0 ? "; XA RECOVER shows its name" : ""}.`,
    };
}

/**
 * Finds the right or setting without which waits for rows can't be shown; undefined means that
 * they can. A login without PROCESS that can't read data_lock_waits either gets both grants at
 * once, so that the user doesn't meet the second gap after closing the first.
 */
function lacks(server: Server): LackingRight | undefined {
    const { account, seesAll, hasFigures } = server;
    const processes = `GRANT PROCESS ON *.* TO ${account};`;
    const figures = `GRANT SELECT ON performance_schema.* TO ${account};`;
    const isBlind = !seesRowWaits(server);
    if (!seesAll) {
        return {
            text: "This login can only see its own sessions.",
            hidesWaits: true,
            grant: isBlind && hasFigures ? `${processes}\n${figures}` : processes,
        };
    }
    if (!isBlind) {
        return undefined;
    }
    const [text, grant] = hasFigures
        ? ["This login can't see who is waiting for whom.", figures]
        : withoutFigures("who is waiting for whom");
    return { text, hidesWaits: true, grant };
}

/** A lock's mode in words. Modes look like "X", "X,GAP" or "S,REC_NOT_GAP". */
const modeWords = (mode: string): string => {
    const word = mode.startsWith("I") ? "intends to change or lock rows" : mode.startsWith("X") ? "exclusive" : "shared";
    return `${word} (${mode})`;
};

/** What the holder of a lock on a table is doing, or keeps others from doing. */
const tableModeWords: Record<string, string> = {
    SHARED_READ: "reads it, so nobody can change its definition",
    SHARED_WRITE: "changes rows, so nobody can change its definition",
    SHARED_UPGRADABLE: "is about to change its definition",
    SHARED_READ_ONLY: "lets others only read",
    SHARED_NO_WRITE: "lets others only read",
    SHARED_NO_READ_WRITE: "has it exclusively",
    EXCLUSIVE: "has it exclusively",
    SHARED: "lets others only read",
};

export const mysqlSessionProvider: SessionProvider = {
    async list(ask) {
        const server = await lookAt(ask);
        // threads joins all three tables, so a single unreadable one would make it fail. processes
        // then takes its place with fewer details.
        const query = ["threads", "events_statements_current", "session_connect_attrs"].every((name) => server.readable.has(name))
            ? queries.threads
            : queries.processes;
        // Waits for rows are read before the sessions, so that stillWaiting can compare them with
        // a later state. Waits for tables have to come afterwards, because tableWaits looks at the
        // states in the session rows.
        const seen = await rowWaits(ask, server);
        const rows = await askCatalog(ask, query(server.seesAll, !seesRowWaits(server)));
        const isAtWork = new Map(rows.map(({ id, command }) => [id, command !== "Sleep"]));
        const waits = stillWaiting([...seen, ...(await tableWaits(ask, server, rows))], isAtWork);
        const waiting = new Set(waits.map((wait) => wait.waiting));
        const sessions = rows.map((row): ServerSession => {
            const { id, user, host, database, program, statement, state } = row;
            // The state alone is enough for "waits", so a session whose blocker is unknown isn't
            // shown as running.
            const waitsForLock = waiting.has(id) || waitsForTable.test(state);
            // Connections that send the binary log have a command other than Sleep but count as
            // sleeping through isIdle, while a rollback counts as running even if the command is
            // Sleep. waitsFor repeats the server's state only if waits doesn't already explain the
            // session, and not for the reader, whose state describes this query itself.
            return {
                id,
                started: server.started,
                user,
                program,
                // The client's port is of no use to anyone.
                host: host.replace(/:\d+$/, ""),
                database,
                statement,
                does: waitsForLock ? "waits" : (row.command === "Sleep" || row.isIdle === "1") && state !== rollingBack ? "sleeps" : "runs",
                seconds: secondsIn(row.seconds),
                transactionSeconds: secondsIn(row.transactionSeconds),
                changedRows: secondsIn(row.changedRows),
                ...(!waiting.has(id)
                    && state !== ""
                    && (row.command !== "Sleep" || state === rollingBack)
                    && row.isReader !== "1" && { waitsFor: state }),
                ...(row.isReader === "1" && { stays: readsList }),
            };
        });
        // Transactions without a session have the number 0, so several waits can share this
        // blocker. One entry is added for all of them.
        if (waits.some(({ blocking }) => blocking === orphanId)) {
            sessions.push(await orphans(ask, server.isMariadb));
        }
        // missing runs extra queries, so it is asked only if a session waits for a table without a
        // known blocker. The result of lacks has priority, since it concerns waits as a whole.
        const isUnclear = rows.some(({ id, state }) => waitsForTable.test(state) && !waiting.has(id));
        const without = lacks(server) ?? (isUnclear ? await missing(ask, server) : undefined);
        return { sessions, waits, at: server.at, ...(without && { lacks: without }) };
    },
    async details(ask, { id }) {
        const { readable, seesAll, hasOldLocks } = await lookAt(ask);
        const [running] = await askCatalog(ask, queries.statement, [id]);
        // processlist has no text for a sleeping session. The last statement is then read from the
        // performance schema, if the login can.
        const [last] =
            !running?.text && readable.has("events_statements_current") ? await askCatalog(ask, queries.lastStatement, [id]) : [];
        // Old servers list only locks that somebody waits for, but innodb_trx counts all of them,
        // and the note below gives these counts. Newer servers list the locks themselves in
        // data_locks and need no count.
        const isCounted = seesAll && hasOldLocks;
        const maySee = isCounted || readable.has("data_locks");
        const locks = maySee ? await askCatalog(ask, hasOldLocks ? queries.locks : queries.newLocks, [id]) : [];
        const [counts] = isCounted ? await askCatalog(ask, queries.lockCounts, [id]) : [];
        // setup_instruments must be readable, too, because an empty list means nothing unless the
        // server records these locks. If that isn't certain, a note says that locks on tables
        // aren't shown.
        const notesTables = readable.has("metadata_locks") && readable.has("setup_instruments");
        const tables = notesTables ? await askCatalog(ask, queries.ownTableLocks, [id]) : [];
        const isToldOfTables = notesTables && (await askCatalog(ask, queries.notesTableLocks))[0]?.enabled === "1";
        const notes = [
            counts
                && Number(counts.tables) > 0
                && `Rows that it locks: ${counts.rows}, in tables: ${counts.tables}. The server only names those that someone is waiting for.`,
            !isToldOfTables && "The server doesn't show its locks on entire tables.",
        ].filter(Boolean);
        // Three record locks in mode X become "3 rows, exclusive (X)". A table lock has no count
        // and becomes "table, exclusive (X)".
        return {
            statement: running?.text || (last?.text ?? ""),
            locks: [
                ...locks.map(({ object, kind, mode, status, count }): SessionLock => ({
                    object,
                    held: `${kind === "TABLE" ? "table" : `${count} ${count === "1" ? "row" : "rows"}`}, ${modeWords(mode)}`,
                    isWaiting: status === "WAITING",
                })),
                ...tables.map(({ kind, object, mode, isWaiting }): SessionLock => ({
                    object: kind === "TABLE" ? object : tableLockWords({ kind, object }),
                    held: `${tableModeWords[mode] ?? "locked"} (${mode})`,
                    isWaiting: isWaiting === "1",
                })),
            ],
            ...(notes.length > 0 && { locksNote: notes.join(" ") }),
        };
    },
    async plan(ask, { id }) {
        // Since version 9, MySQL's default form leaves out most changes. Other servers don't have this setting.
        await ask({ text: "set explain_json_format_version = 1" }).catch(() => {});
        // A missing row and a NULL plan both give undefined. Errors from EXPLAIN go to the caller,
        // unlike those of the setting above.
        const [[plan] = []] = await ask({ text: `explain format=json for connection ${Number(id)}` });
        return plan === undefined || plan === null ? undefined : String(plan);
    },
    async end(ask, { id, started, statement = "" }, what) {
        // The same session asks this and ends the other one, so the server can't restart in between.
        const [{ version } = { version: "" }] = await askCatalog(ask, queries.about);
        if ((await startOf(ask, version)) !== started) {
            return { is: "gone" };
        }
        // The list cuts statements off at shownStatement characters, so the running text is
        // compared by its beginning. If the session has gone on to another statement, killing the
        // query would hit the wrong one. An empty statement skips this check.
        if (what === "statement" && statement !== "") {
            const [running] = await askCatalog(ask, queries.statement, [id]);
            if (!running?.text.startsWith(statement)) {
                return { is: "gone" };
            }
        }
        try {
            await ask({ text: `kill ${what === "session" ? "connection" : "query"} ${Number(id)}` });
            return { is: "ended" };
        } catch (error) {
            if (isRefusal(error, refusals.gone)) {
                return { is: "gone" };
            }
            // Error 1095 means that the session belongs to someone else and the login may not end
            // it. Only then are the procedures of managed servers tried; 1094 above means that the
            // session no longer exists.
            if (!isRefusal(error, refusals.end)) {
                throw error;
            }
            for (const procedure of managedKills[what]) {
                // A procedure that doesn't exist or isn't allowed fails with a StatementError, and
                // the loop tries the next one. The session can also end in the meantime, so 1094
                // is checked here as well.
                try {
                    await ask({ text: `call mysql.${procedure}(${Number(id)})` });
                    return { is: "ended" };
                } catch (other) {
                    if (isRefusal(other, refusals.gone)) {
                        return { is: "gone" };
                    }
                    if (!(other instanceof StatementError)) {
                        throw other;
                    }
                }
            }
            // The right to end sessions has a different name on each kind of server. The text is
            // the error of the first KILL, not that of a procedure, which the server may not even
            // have.
            const { account, isMariadb, hasOldLocks } = await lookAt(ask);
            const right = isMariadb ? "CONNECTION ADMIN" : hasOldLocks ? "SUPER" : "CONNECTION_ADMIN";
            return { is: "refused", text: error.message, grant: `GRANT ${right} ON *.* TO ${account};` };
        }
    },
};
