import { nameInSql } from "../../../language/sqlNames.ts";
import { quotedText } from "../../../language/sqlTexts.ts";
import { askCatalog, catalogQuery, type AskRows } from "../../catalogQuery.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { secondsIn, shownStatement, stillWaiting, type SessionProvider } from "../sessionProvider.ts";
import { readsList, waitsForReplica, type ServerSession, type SessionWait } from "../sessionTypes.ts";

/** What a lock is on, whether it is held or waited for. */
const lockOf = (lock: string): string =>
    `(${"locktype database relation page tuple virtualxid transactionid classid objid objsubid"
        .split(" ")
        .map((column) => `${lock}.${column}`)
        .join(", ")})`;

/** Columns that only newer versions have are read from the row as JSON, where a missing one is NULL. */
const queries = {
    about: catalogQuery(
        "at login seesAll",
        "select extract(epoch from clock_timestamp()), current_user, pg_has_role('pg_read_all_stats', 'usage')",
    ),
    sessions: catalogQuery(
        "id started user program host database state seconds transactionSeconds waitType wait statement isReader",
        `select a.pid, extract(epoch from a.backend_start)::text, a.usename, coalesce(nullif(a.application_name, ''), nullif(a.backend_type, 'client backend')), host(a.client_addr),
            a.datname, a.state, extract(epoch from clock_timestamp() - case a.state when 'active' then a.query_start else a.state_change end),
            extract(epoch from clock_timestamp() - a.xact_start), a.wait_event_type, a.wait_event, left(a.query, ${shownStatement}), a.pid = pg_backend_pid()
        from pg_stat_activity a where (a.datid is not null or a.backend_type = 'walsender') and a.backend_type is distinct from 'parallel worker' order by a.pid`,
    ),
    // A lock on a row appears as a wait for the transaction that has it. The row itself is named by a lock that the waiting session holds
    // in the meantime. A session that waits for a lock also waits for everyone before it in the queue, so a few hundred sessions at one row
    // make a hundred thousand pairs. The pairs with the holder are enough.
    waits: catalogQuery(
        "waiting blocking seconds kind object row",
        `with waiting as (select distinct on (pid) * from pg_locks where not granted),
        pairs as (
            select w.pid, b.pid as blocking, rank() over (partition by w.pid order by q.pid is not null) as place
            from waiting w cross join lateral (select distinct unnest(pg_blocking_pids(w.pid)) as pid) b
            left join waiting q on q.pid = b.pid and ${lockOf("q")} is not distinct from ${lockOf("w")}
        )
        select w.pid, b.blocking, extract(epoch from clock_timestamp() - (to_jsonb(w) ->> 'waitstart')::timestamptz), w.locktype,
            case when coalesce(t.database, w.database) in (0, d.oid) then coalesce(t.relation, w.relation)::regclass end,
            coalesce(t.page, w.page) || ',' || coalesce(t.tuple, w.tuple)
        from waiting w join pg_database d on d.datname = current_database() join pairs b on b.pid = w.pid and b.place = 1
        left join pg_locks t on w.locktype = 'transactionid' and t.pid = w.pid and t.locktype = 'tuple' and t.granted`,
    ),
    /**
     * Only prepared transactions that someone is waiting for; the others bother nobody. Their locks have no session, and one of the locks
     * is on the transaction itself.
     */
    prepared: catalogQuery(
        "name owner database seconds",
        `select p.gid, p.owner, p.database, extract(epoch from clock_timestamp() - p.prepared) from pg_prepared_xacts p
        where exists (
            select from pg_locks o join pg_locks h on h.virtualtransaction = o.virtualtransaction join pg_locks w on not w.granted and ${lockOf("w")} is not distinct from ${lockOf("h")}
            where o.pid is null and o.transactionid = p.transaction and h.pid is null and h.granted
        ) order by p.prepared`,
    ),
    statement: catalogQuery("text", "select query from pg_stat_activity where pid = $1::int"),
    locks: catalogQuery(
        "object mode isGranted",
        `select case when l.database in (0, d.oid) then l.relation::regclass::text else 'a table of ' || o.datname end, l.mode, l.granted
        from pg_locks l join pg_database d on d.datname = current_database() left join pg_database o on o.oid = l.database
        left join pg_class c on c.oid = l.relation and l.database in (0, d.oid)
        where l.pid = $1::int and l.locktype = 'relation' and c.relkind is distinct from 'i' order by 1, l.granted, l.mode`,
    ),
};

/** What the holder of a lock on a table is doing, or keeps others from doing. */
const lockWords: Record<string, string> = {
    AccessShareLock: "reads",
    RowShareLock: "locks rows",
    RowExclusiveLock: "changes rows",
    ShareUpdateExclusiveLock: "maintains it",
    ShareLock: "lets nobody change rows",
    ShareRowExclusiveLock: "lets nobody change rows",
    ExclusiveLock: "lets others only read",
    AccessExclusiveLock: "has it exclusively",
};

const waitWords: [RegExp, string][] = [
    [/^SyncRep$/, waitsForReplica],
    [/^PgSleep$/, "the delay set in its statement"],
    [/^IO /, "the disk"],
    [/^Client /, "its client"],
    [/^LWLock /, "other processes of the server"],
    [/^BufferPin /, "a page in memory"],
];

/** What a statement is waiting for, in words, followed by the server's name for it. */
function waitOf(type: string, wait: string): string {
    const words = waitWords.find(([pattern]) => pattern.test(wait) || pattern.test(`${type} `))?.[1];
    return words ? `${words} (${wait})` : `${type}, ${wait}`;
}

const isAtWork = (state: string): boolean => state === "active" || state === "fastpath function call";

/** Takes the place of a session's number for a prepared transaction. */
const preparedId = "0";

const objectOf = ({ kind, object, row }: { kind: string; object: string; row: string }): string => {
    if (kind === "transactionid" || kind === "tuple") {
        return `row${row ? ` (${row})` : ""}${object ? ` of ${object}` : ""}`;
    }
    return kind === "relation" ? `table${object ? ` ${object}` : ""}` : kind;
};

async function preparedTransactions(ask: AskRows): Promise<ServerSession> {
    const transactions = await askCatalog(ask, queries.prepared);
    const names = transactions.map(({ name }) => quotedText("pgsql", name));
    return {
        id: preparedId,
        started: "",
        user: [...new Set(transactions.map(({ owner }) => owner))].join(", "),
        program: "prepared transaction",
        host: "",
        database: [...new Set(transactions.map(({ database }) => database))].join(", "),
        does: "sleeps",
        seconds: secondsIn(transactions[0]?.seconds ?? ""),
        transactionSeconds: secondsIn(transactions[0]?.seconds ?? ""),
        statement: names.map((name) => `ROLLBACK PREPARED ${name};`).join("\n"),
        stays: "It no longer has a session. COMMIT PREPARED or ROLLBACK PREPARED ends it.",
    };
}

export const pgsqlSessionProvider: SessionProvider = {
    async list(ask) {
        const [about] = await askCatalog(ask, queries.about);
        const seen = (await askCatalog(ask, queries.waits)).map((row): SessionWait => ({
            waiting: row.waiting,
            blocking: row.blocking,
            object: objectOf(row),
            seconds: secondsIn(row.seconds),
        }));
        const rows = await askCatalog(ask, queries.sessions);
        // Without the right to see it, nobody can tell whether other users' sessions are busy.
        const waits = stillWaiting(seen, new Map(rows.map(({ id, state }) => [id, state === "" || isAtWork(state)])));
        const waiting = new Set(waits.map((wait) => wait.waiting));
        const sessions = rows.map((row): ServerSession => {
            const { id, started, user, program, host, database, statement } = row;
            // Without the right, a login can only see that other users' sessions exist.
            const isHidden = statement === "<insufficient privilege>";
            const isIdle = !isAtWork(row.state);
            return {
                id,
                started,
                user,
                program,
                host,
                database,
                statement: isHidden ? "" : statement,
                does: waiting.has(id) ? "waits" : isHidden ? "hidden" : isIdle ? "sleeps" : "runs",
                seconds: secondsIn(row.seconds),
                transactionSeconds: secondsIn(row.transactionSeconds),
                ...(!isIdle && !waiting.has(id) && row.wait !== "" && { waitsFor: waitOf(row.waitType, row.wait) }),
                ...(row.isReader === "true" && { stays: readsList }),
            };
        });
        if (waits.some(({ blocking }) => blocking === preparedId)) {
            sessions.push(await preparedTransactions(ask));
        }
        return {
            sessions,
            waits,
            at: Number(about!.at) * 1000,
            ...(about!.seesAll !== "true" && {
                lacks: {
                    text: `The login ${about!.login} can't see what other users' sessions are doing.`,
                    hidesWaits: false,
                    grant: `GRANT pg_monitor TO ${nameInSql("pgsql", about!.login)};`,
                },
            }),
        };
    },
    async details(ask, { id }) {
        const [statement] = await askCatalog(ask, queries.statement, [id]);
        const locks = await askCatalog(ask, queries.locks, [id]);
        return {
            statement: statement?.text ?? "",
            locks: locks.map(({ object, mode, isGranted }) => ({
                object,
                held: `${lockWords[mode] ?? mode} (${mode})`,
                isWaiting: isGranted !== "true",
            })),
        };
    },
    async end(ask, { id, started, statement = "" }, what) {
        const act = what === "session" ? "pg_terminate_backend" : "pg_cancel_backend";
        // The session may have moved on to its next statement by the time the user has answered.
        const isSame = what === "session" || statement === "" ? "" : ` and state = 'active' and left(query, ${shownStatement}) = $3`;
        try {
            const rows = await ask({
                text: `select ${act}(pid) from pg_stat_activity where pid = $1::int and coalesce(extract(epoch from backend_start)::text, '') = $2${isSame}`,
                parameters: [id, started, ...(isSame ? [statement] : [])],
            });
            return { is: rows[0]?.[0] === "true" ? "ended" : "gone" };
        } catch (error) {
            if (!(error instanceof StatementError) || error.code !== "42501") {
                throw error;
            }
            const [[login, mayEndOthers] = []] = await ask({ text: "select current_user, pg_has_role('pg_signal_backend', 'usage')" });
            return {
                is: "refused",
                text: [error.message, error.detail].filter(Boolean).join(" "),
                // Only a superuser may end a superuser's session.
                ...(mayEndOthers !== "true" && { grant: `GRANT pg_signal_backend TO ${nameInSql("pgsql", String(login))};` }),
            };
        }
    },
};
