import { accountInSql } from "../../../language/sqlTexts.ts";
import { askCatalog, catalogQuery, type AskRows } from "../../catalogQuery.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { rollingBack, secondsIn, shownStatement, type SessionProvider } from "../sessionProvider.ts";
import type { LackingRight, ServerSession, SessionLock, SessionWait } from "../sessionTypes.ts";

/** Transactions have their times in the server's own zone, whatever that of this session is. */
const serverNow = "convert_tz(now(), @@session.time_zone, 'SYSTEM')";
const secondsSince = (time: string): string => `timestampdiff(second, ${time}, ${serverNow})`;

const transactionColumns = `${secondsSince("x.trx_started")}, x.trx_rows_modified`;
const stateOf = (state: string, seesAll: boolean): string =>
    seesAll ? `if(x.trx_state = 'ROLLING BACK', '${rollingBack}', ${state})` : state;
const transactions = (id: string): string => `left join information_schema.innodb_trx x on x.trx_mysql_thread_id = ${id}`;

/**
 * Whoever waits for a row waits for all before him, too: hundreds at one row are a hundred thousand pairs. Those who have the
 * row say it all. Only where nobody has it, since they all wait for something else, one of those before him is named.
 */
function nearestWaits(table: string, of: Record<"waiting" | "blocking" | "wanted" | "held", string>): string {
    const waits = `${table} w left join (select distinct ${of.wanted} as id from ${table}) q on q.id = w.${of.held}`;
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

const sessionColumns = "id user host database command seconds state statement program isReader transactionSeconds changedRows";

const queries = {
    about: catalogQuery("at login version hasFigures", "select unix_timestamp(now(6)), current_user(), version(), @@performance_schema"),
    /** Moments of MySQL are whole seconds here, both by the start of the statement, so that this stays the same. */
    started: (isNew: boolean) =>
        catalogQuery(
            "at",
            `select unix_timestamp() - variable_value from ${isNew ? "performance_schema" : "information_schema"}.global_status where variable_name = 'Uptime'`,
        ),
    readable: catalogQuery("name", "select lower(table_name) from information_schema.tables where table_schema = 'performance_schema'"),
    /** An error without the right to see others' sessions. */
    mayLook: catalogQuery("count", "select count(*) from information_schema.innodb_trx"),
    /** Knows what idle sessions ran last, and their programs. */
    threads: (seesAll: boolean) =>
        catalogQuery(
            sessionColumns,
            `select t.processlist_id, t.processlist_user, t.processlist_host, t.processlist_db, t.processlist_command, t.processlist_time,
                ${stateOf("t.processlist_state", seesAll)}, left(coalesce(t.processlist_info, s.sql_text), ${shownStatement}), a.attr_value,
                t.processlist_id = connection_id(), ${seesAll ? transactionColumns : "null, null"}
            from performance_schema.threads t
            left join performance_schema.events_statements_current s on s.thread_id = t.thread_id and s.nesting_event_level = 0
            left join performance_schema.session_connect_attrs a on a.processlist_id = t.processlist_id and a.attr_name = 'program_name'
            ${seesAll ? transactions("t.processlist_id") : ""}
            where t.processlist_id is not null and t.processlist_command <> 'Daemon' order by t.processlist_id`,
        ),
    processes: (seesAll: boolean) =>
        catalogQuery(
            sessionColumns,
            `select p.id, p.user, p.host, p.db, p.command, p.time, ${stateOf("p.state", seesAll)}, left(p.info, ${shownStatement}), null, p.id = connection_id(),
                ${seesAll ? transactionColumns : "null, null"}
            from information_schema.processlist p ${seesAll ? transactions("p.id") : ""} where p.command <> 'Daemon' order by p.id`,
        ),
    /** Where the locks stand differs: in the performance schema since MySQL 8, among the others before that and in MariaDB. */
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
    /** Who changes a table's definition waits for all that use it, and whoever comes later waits for him. */
    definitionWaits: catalogQuery(
        "waiting blocking seconds object",
        `select tw.processlist_id, tb.processlist_id, tw.processlist_time, concat(w.object_schema, '.', w.object_name)
        from performance_schema.metadata_locks w
        join performance_schema.metadata_locks b on b.object_type = w.object_type and b.object_schema <=> w.object_schema
            and b.object_name <=> w.object_name and b.owner_thread_id <> w.owner_thread_id
            and (b.lock_status = 'GRANTED' and (w.lock_type = 'EXCLUSIVE' or b.lock_type in ('EXCLUSIVE', 'SHARED_NO_READ_WRITE', 'SHARED_NO_WRITE'))
                or b.lock_status = 'PENDING' and b.lock_type = 'EXCLUSIVE' and w.lock_type <> 'EXCLUSIVE')
        join performance_schema.threads tw on tw.thread_id = w.owner_thread_id
        join performance_schema.threads tb on tb.thread_id = b.owner_thread_id
        where w.lock_status = 'PENDING' group by tw.processlist_id, tb.processlist_id, tw.processlist_time, w.object_schema, w.object_name`,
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

/** The server's numbers for what a login may not do. */
const refusals = { look: "1227", end: "1095", gone: "1094" };

const isRefusal = (error: unknown, ...codes: string[]): error is StatementError =>
    error instanceof StatementError && codes.includes(error.code ?? "");

interface Server {
    at: number;
    /** When the server was started. */
    started: string;
    account: string;
    isMariadb: boolean;
    /** Whether the old tables of locks are there. */
    hasOldLocks: boolean;
    /** What may be read of the performance schema, while it is on. */
    readable: ReadonlySet<string>;
    seesAll: boolean;
}

const startOf = async (ask: AskRows, version: string): Promise<string> => {
    const isNew = !version.includes("MariaDB") && !/^5\.[0-6]\./.test(version);
    return (await askCatalog(ask, queries.started(isNew)))[0]?.at ?? "";
};

async function lookAt(ask: AskRows): Promise<Server> {
    const [about] = await askCatalog(ask, queries.about);
    const { at, login, version, hasFigures } = about!;
    const readable = hasFigures === "1" ? await askCatalog(ask, queries.readable) : [];
    const isMariadb = version.includes("MariaDB");
    let seesAll = true;
    try {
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

async function waitsOf(ask: AskRows, { readable, seesAll, hasOldLocks }: Server): Promise<SessionWait[]> {
    const hasNewLocks = readable.has("data_lock_waits");
    const rowWaits = seesAll && (hasOldLocks || hasNewLocks) ? await askCatalog(ask, hasOldLocks ? queries.waits : queries.newWaits) : [];
    const definitionWaits = readable.has("metadata_locks") ? await askCatalog(ask, queries.definitionWaits) : [];
    return [
        ...rowWaits.map((row) => toWait(row, `${row.kind === "TABLE" ? "table" : "row of"} ${row.object}`)),
        ...definitionWaits.map((row) => toWait(row, `definition of ${row.object}`)),
    ];
}

function lacks({ account, seesAll, hasOldLocks, readable }: Server): LackingRight | undefined {
    const processes = `GRANT PROCESS ON *.* TO ${account};`;
    const figures = `GRANT SELECT ON performance_schema.* TO ${account};`;
    // Newer servers tell of locks there only.
    const isBlind = !hasOldLocks && !readable.has("data_lock_waits");
    if (!seesAll) {
        return {
            text: "This login sees only its own sessions.",
            hidesWaits: true,
            grant: isBlind ? `${processes}\n${figures}` : processes,
        };
    }
    return isBlind ? { text: "This login may not see who waits for whom.", hidesWaits: true, grant: figures } : undefined;
}

/** Words of a lock's mode: "X", "X,GAP", "S,REC_NOT_GAP". */
const modeWords = (mode: string): string => {
    const word = mode.startsWith("I") ? "intends to change or lock rows" : mode.startsWith("X") ? "exclusive" : "shared";
    return `${word} (${mode})`;
};

export const mysqlSessionProvider: SessionProvider = {
    async list(ask) {
        const server = await lookAt(ask);
        const query = ["threads", "events_statements_current", "session_connect_attrs"].every((name) => server.readable.has(name))
            ? queries.threads
            : queries.processes;
        const rows = await askCatalog(ask, query(server.seesAll));
        const waits = await waitsOf(ask, server);
        const waiting = new Set(waits.map((wait) => wait.waiting));
        const sessions = rows.map((row): ServerSession => {
            const { id, user, host, database, program, statement, state } = row;
            const waitsForLock = waiting.has(id) || /^Waiting for .*lock/i.test(state);
            return {
                id,
                started: server.started,
                user,
                program,
                // The number of the client's port tells nobody anything.
                host: host.replace(/:\d+$/, ""),
                database,
                statement,
                does: waitsForLock ? "waits" : row.command === "Sleep" && state !== rollingBack ? "sleeps" : "runs",
                seconds: secondsIn(row.seconds),
                transactionSeconds: secondsIn(row.transactionSeconds),
                changedRows: secondsIn(row.changedRows),
                ...(!waiting.has(id)
                    && state !== ""
                    && (row.command !== "Sleep" || state === rollingBack)
                    && row.isReader !== "1" && { waitsFor: state }),
                ...(row.isReader === "1" && { stays: "It reads this list." }),
            };
        });
        const lacking = lacks(server);
        return { sessions, waits, at: server.at, ...(lacking && { lacks: lacking }) };
    },
    async details(ask, { id }) {
        const { readable, seesAll, hasOldLocks } = await lookAt(ask);
        const [running] = await askCatalog(ask, queries.statement, [id]);
        const [last] =
            !running?.text && readable.has("events_statements_current") ? await askCatalog(ask, queries.lastStatement, [id]) : [];
        const isCounted = seesAll && hasOldLocks;
        const maySee = isCounted || readable.has("data_locks");
        const locks = maySee ? await askCatalog(ask, hasOldLocks ? queries.locks : queries.newLocks, [id]) : [];
        const [counts] = isCounted ? await askCatalog(ask, queries.lockCounts, [id]) : [];
        return {
            statement: running?.text || (last?.text ?? ""),
            locks: locks.map(({ object, kind, mode, status, count }): SessionLock => ({
                object,
                held: `${kind === "TABLE" ? "table" : `${count} ${count === "1" ? "row" : "rows"}`}, ${modeWords(mode)}`,
                isWaiting: status === "WAITING",
            })),
            ...(counts
                && Number(counts.tables) > 0 && {
                    locksNote: `Rows that it locks: ${counts.rows}, in tables: ${counts.tables}. The server names only those that somebody waits for.`,
                }),
        };
    },
    async plan(ask, { id }) {
        const [[plan] = []] = await ask({ text: `explain format=json for connection ${Number(id)}` });
        return plan === undefined || plan === null ? undefined : String(plan);
    },
    async end(ask, { id, started, statement = "" }, what) {
        // Whoever asks this and whoever ends the session is the same session, so the server can't start anew in between.
        const [{ version } = { version: "" }] = await askCatalog(ask, queries.about);
        if ((await startOf(ask, version)) !== started) {
            return { is: "gone" };
        }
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
            if (!isRefusal(error, refusals.end)) {
                throw error;
            }
            const { account, isMariadb } = await lookAt(ask);
            return {
                is: "refused",
                text: error.message,
                grant: `GRANT ${isMariadb ? "CONNECTION ADMIN" : "CONNECTION_ADMIN"} ON *.* TO ${account};`,
            };
        }
    },
};
