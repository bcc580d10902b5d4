/*
 * Reads the load of a PostgreSQL server from its statistics views and turns it into the figures of
 * the performance dashboard. `learn` asks for the facts first: version, block size, rights,
 * whether the server is a replica, and where the extension for statement statistics is installed.
 * The functions that build the questions take these facts as arguments, because views, columns and
 * permitted calls depend on them. What the login may not see is left out of the figures and
 * reported as a problem with the command that mends it.
 */
import { quotedName } from "../../../language/sqlNames.ts";
import { quotedText } from "../../../language/sqlTexts.ts";
import { catalogQuery } from "../../catalogQuery.ts";
import type { StatementError } from "../../sessions/backendSession.ts";
import { numberOf, oneRow, percentOf, rowsOf, type PerformanceProvider, type Question, type Questions } from "../performanceProvider.ts";
import type { Problem, Topic } from "../requests.ts";

/**
 * `learn` reads the columns by position: five numbers, then six texts. The flags are cast to int
 * so that they arrive as "1" or "0". The schema passes through `quote_ident` because it is pasted
 * into later queries. The comma after the libraries tells an empty setting, which gives ",", from
 * one that the login may not see.
 */
const facts = `
    select current_setting('server_version_num'), extract(epoch from clock_timestamp()) * 1000, extract(epoch from pg_postmaster_start_time()) * 1000,
        current_setting('max_connections'), current_setting('block_size'), current_user, current_database(), pg_is_in_recovery()::int,
        pg_has_role('pg_read_all_stats', 'usage')::int,
        (select quote_ident(nspname) from pg_extension e join pg_namespace n on n.oid = extnamespace where extname = 'pg_stat_statements'),
        (select setting || ',' from pg_settings where name = 'shared_preload_libraries')`;

// Within a transaction, the server would always return the same values, so each question must have its own.
const counters = (block: number): Question => ({
    figures: ["transfer", "memory", "statements"],
    ask: oneRow(`
        select extract(epoch from clock_timestamp()) as clock, sum(xact_commit + xact_rollback) as ended, sum(blks_hit) as hit, sum(blks_read) as missed
        from pg_stat_database`),
    // The view counts ended transactions and not single statements, so the figure for statements
    // rests on commits and rollbacks. Blocks that weren't in memory are turned into bytes: 100
    // missed blocks a second of 8192 bytes give 819200. A rate that isn't known yet becomes NaN.
    values: ({ rate }) => ({
        statements: rate("ended"),
        found: percentOf(rate("hit"), rate("missed")),
        bytesRead: (rate("missed") ?? Number.NaN) * block,
    }),
});

/**
 * From version 18 the view counts bytes itself and also contains the server's log, which is
 * excluded because `log` measures it. Versions 16 and 17 count writes, which are multiplied by
 * their size. Older ones count buffers, and `block` matters only for them. The newest version has
 * to be tested first, as it meets the later condition too.
 */
const written = (version: number, block: number): Question => ({
    figures: ["transfer"],
    ask: oneRow(
        version >= 180_000
            ? "select sum(write_bytes) as written from pg_stat_io where object <> 'wal'"
            : version >= 160_000
              ? "select sum(writes * op_bytes) as written from pg_stat_io"
              : `select (buffers_checkpoint + buffers_clean + buffers_backend) * ${block} as written from pg_stat_bgwriter`,
    ),
    values: ({ rate }) => ({ bytesWritten: rate("written") }),
});

/**
 * A server in recovery raises an error if asked for its current write position, so a replica is
 * measured by what it has replayed. The difference to 0/0 turns the position into a plain number
 * of bytes, which can be compared over time.
 */
const log = (isReplica: boolean): Question => ({
    figures: ["log"],
    ask: oneRow(`select pg_wal_lsn_diff(${isReplica ? "pg_last_wal_replay_lsn()" : "pg_current_wal_lsn()"}, '0/0') as written`),
    values: ({ rate }) => ({ logBytes: rate("written") }),
});

/** Without the right to see what other sessions are doing, a login can still see that they exist. */
const activity = (seesOthers: boolean): Question => ({
    figures: ["processor", "sessions", "waits"],
    ask: oneRow(`
        select count(*) as connections, count(*) filter (where state = 'active') as running,
            count(*) filter (where state = 'active' and wait_event_type is null) as processor,
            count(*) filter (where wait_event_type = 'Lock') as locks, count(*) filter (where state = 'active' and wait_event_type = 'IO') as disk
        from pg_stat_activity where datid is not null and pid <> pg_backend_pid() and coalesce(backend_type, 'client backend') = 'client backend'`),
    // For a login without the right, the state of other sessions is empty and the counts would be
    // wrong zeros. The keys are therefore left out altogether. The connections stay correct,
    // because the query takes a session with an unknown type for a client. An active session that
    // waits for nothing counts as being on the processor.
    values: ({ now }) => ({
        connections: now("connections"),
        ...(seesOthers && { running: now("running"), onProcessor: now("processor"), lockWaits: now("locks"), diskWaits: now("disk") }),
    }),
});

/**
 * An idle replica that has caught up returns no delay, which counts as zero. A replica that has lost its primary looks the same, although
 * its data gets older and older. The primary only remembers a lost replica if that has a slot.
 */
const replica = (isReplica: boolean): Question => ({
    figures: ["replica"],
    // The two roles need different queries. A replica compares what it received with what it
    // replayed, and falls back on the age of the last replayed transaction if these differ. A
    // primary takes the largest lag among its streaming replicas. `alone` exists only in the first
    // result and `missed` only in the second, so each check below concerns one role.
    async ask(ask) {
        const numbers = await oneRow(
            isReplica
                ? `select case when pg_last_wal_receive_lsn() = pg_last_wal_replay_lsn() then 0
                       else extract(epoch from clock_timestamp() - pg_last_xact_replay_timestamp()) end as delay,
                       (not exists (select from pg_stat_wal_receiver))::int as alone`
                : `select max(coalesce(extract(epoch from replay_lag), 0)) as delay, exists (select from pg_replication_slots
                       where slot_type = 'physical' and not active and restart_lsn is not null)::int as missed
                   from pg_stat_replication where state = 'streaming'`,
        )(ask);
        // `missed` is 1 if a physical slot is inactive but still holds back log. This can be true
        // while other replicas stream normally, so it is checked before their delay is returned.
        if (numbers.missed === 1) {
            throw new Error(
                "A replica isn't connected to this server and receives no changes. Until it is, the server's log keeps growing.",
            );
        }
        // Without a connection, a delay of zero means that everything received was replayed, not
        // that the data is current. Any other delay is returned, since it already shows that the
        // replica is behind.
        if (numbers.alone === 1 && numbers.delay === 0) {
            throw new Error("The replica isn't connected to its primary and receives no changes.");
        }
        return numbers;
    },
    values: ({ now }) => ({ replicaDelay: now("delay") }),
});

/**
 * To measure a table, the server needs a lock on it. The dashboard must not end up waiting behind an ALTER TABLE. The database's total size
 * has its own query, so that it is measured once and not for each row.
 */
const sizes = catalogQuery(
    "database schema name bytes indexBytes rows whole",
    `select '', t.nspname, t.relname, t.bytes, t.index_bytes, t.rows, w.bytes from (select pg_database_size(current_database()) as bytes) w left join (
    select n.nspname, c.relname, case when c.is_locked then c.relpages::bigint * current_setting('block_size')::int else pg_total_relation_size(c.oid) end as bytes,
        case when c.is_locked then 0 else pg_indexes_size(c.oid) end as index_bytes,
        case when c.reltuples < 0 then pg_stat_get_live_tuples(c.oid) else c.reltuples::bigint end as rows
    from (
        select c.*, c.oid in (select l.relation from pg_locks l where l.mode = 'AccessExclusiveLock' and l.relation is not null) as is_locked
        from pg_class c left join pg_class t on t.oid = c.reltoastrelid where c.relkind in ('r', 'm')
        order by c.relpages + coalesce(t.relpages, 0) desc limit 500
    ) c join pg_namespace n on n.oid = c.relnamespace where n.nspname !~ '^pg_' and n.nspname <> 'information_schema'
    ) t on true order by t.bytes desc nulls last`,
);

const missingExtension: Problem = {
    text: "PostgreSQL only records the time of statements with an extension, which this database doesn't have.",
    mend: "CREATE EXTENSION pg_stat_statements;",
};
/** `loaded` are the libraries that the server already loads, each with a comma; empty if the login may not see them. They must be kept. */
function missingLibrary(loaded: string): Problem {
    const text = "PostgreSQL only records the time of statements if it loads a library at startup.";
    // The command below replaces the whole setting. If the present libraries are unknown, it could
    // drop some of them, so advice is given without a command.
    if (loaded === "") {
        return { text: `${text} Add pg_stat_statements to shared_preload_libraries, and restart the server.` };
    }
    // The value `auto_explain, "my lib",` gives the names auto_explain, my lib and an empty one
    // from the last comma, which the filter removes. The new library is then added at the end. The
    // names are quoted one by one, because a single quoted list would be taken for the name of one
    // library.
    const names = loaded.split(",").map((name) => name.trim().replace(/^"(.*)"$/, "$1"));
    const all = [...names.filter(Boolean), "pg_stat_statements"].map((name) => quotedText("pgsql", name));
    return { text: `${text} Set this, and restart the server.`, mend: `ALTER SYSTEM SET shared_preload_libraries = ${all.join(", ")};` };
}

export const pgsqlPerformance: PerformanceProvider = {
    // Except for the time of the last reset, everything needed to build the questions comes from
    // one query. The questions themselves are only prepared here and not yet asked.
    async learn(ask) {
        const [row = []] = await rowsOf(ask, facts);
        // The defaults apply to missing values. Without a version, 0 selects the oldest names in
        // every comparison below.
        const [version = 0, clock = 0, startedAt = 0, mostSessions, block = 8192] = row.slice(0, 5).map(numberOf);
        const [user = "", database = "", inRecovery, hasRight, schema = "", libraries = ""] = row.slice(5);
        const isReplica = inRecovery === "1";
        const seesOthers = hasRight === "1";
        const missingRight: Problem = {
            text: "Your login can't see what other sessions are doing.",
            mend: `GRANT pg_monitor TO ${quotedName("pgsql", user)};`,
        };
        // Sessions aren't hidden, since they can still be counted. The replica topic is hidden
        // only on a primary, where the lag belongs to other sessions. On a replica it comes from
        // functions about the server itself. The condition for the `replica` question below has to
        // match this.
        const hidden: Topic[] = seesOthers ? [] : ["processor", "waits", "dearest", ...(isReplica ? [] : (["replica"] as const))];
        const view = `${schema}.pg_stat_statements`;
        // Version 13 split the time into planning and execution and renamed the column. The name
        // is chosen by the server's version.
        const time = version >= 130_000 ? "total_exec_time" : "total_time";
        // The server keeps separate entries for each user, so they are summed by database and
        // statement. The id joins both numbers with a dot, and `texts` has to build it the same
        // way to find the rows again.
        const statements: Questions["statements"] = {
            // Without the texts, which the server would read from a file each time.
            query: catalogQuery(
                "id runs ms rows",
                `select dbid || '.' || queryid, sum(calls), sum(${time}), sum(rows) from ${view}(false) group by dbid, queryid order by 3 desc limit 5000`,
            ),
            since: startedAt,
            // The ids consist of digits, a sign and a dot, so a space can separate them and one
            // parameter is enough for any number of them. Entries of several users collapse into
            // one row, and `min` picks one of their texts. A text is limited to 100000 characters.
            // The left join keeps statements whose database has since been dropped, without its
            // name.
            async texts(ask, ids) {
                const text = `
                    select s.dbid || '.' || s.queryid, left(min(s.query), 100000), min(d.datname) from ${view} s left join pg_database d on d.oid = s.dbid
                    where s.dbid || '.' || s.queryid = any(string_to_array($1, ' ')) group by s.dbid, s.queryid`;
                const rows = await rowsOf(ask, { text, parameters: [ids.join(" ")] });
                return new Map(rows.map(([id, text, database]) => [id!, { text: text!, ...(database && { database }) }]));
            },
        };
        // Statistics can be reset while the server runs, and then they don't go back to its start.
        // The view that knows the time came with version 14. It may still be absent if the
        // extension wasn't updated, so an error counts as no answer and the start of the server is
        // used.
        if (schema !== "" && seesOthers && version >= 140_000) {
            const reset = await rowsOf(ask, `select extract(epoch from stats_reset) * 1000 from ${schema}.pg_stat_statements_info`).catch(
                () => [],
            );
            statements.since = numberOf(reset[0]?.[0]) ?? startedAt;
        }
        // The hidden topics are spread last on purpose. If both the extension and the right are
        // missing, the problem for `dearest` is the right, because the later entry replaces the
        // earlier one.
        return {
            server: { startedAt, ...(mostSessions !== undefined && { mostSessions }) },
            clock,
            questions: {
                counters: counters(block),
                written: written(version, block),
                log: log(isReplica),
                activity: activity(seesOthers),
                ...((seesOthers || isReplica) && { replica: replica(isReplica) }),
            },
            ...(schema !== "" && seesOthers && { statements }),
            sizes,
            database,
            problems: {
                ...(schema === "" && { dearest: missingExtension }),
                ...Object.fromEntries(hidden.map((topic) => [topic, missingRight])),
            },
            // PostgreSQL uses 55000 when something isn't in the state it needs, which the
            // extension's view reports if its library wasn't loaded at startup. That reading holds
            // for `dearest` alone, so for another topic the same code keeps its message. 42501 is
            // a refused right under every topic.
            problemOf(error, topic) {
                const { code, message } = error as StatementError;
                return topic === "dearest" && code === "55000"
                    ? missingLibrary(libraries)
                    : code === "42501"
                      ? missingRight
                      : { text: message };
            },
        };
    },
};
