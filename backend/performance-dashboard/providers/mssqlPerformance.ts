/*
 * Reads the load of a SQL Server from its dynamic management views and turns it into the figures
 * of the performance dashboard. Control starts in `learn`, which asks for the server's facts once
 * and derives from them the edition, the rights of the login and the start time. These decide
 * which of the questions are offered and which topics get a problem with a GRANT instead. A
 * question pairs a query with a `values` function that maps its columns to figures. Statement
 * statistics are listed first by hash, and their texts and plans are fetched later with the same
 * hash.
 */
import { quotedName } from "../../../language/sqlNames.ts";
import { catalogQuery } from "../../catalogQuery.ts";
import { azureStateGrant, hasDatabaseRight, isHiddenState } from "../../mssqlStateRights.ts";
import { mssqlNow } from "../../mssqlTimes.ts";
import { oneRow, numberOf, rowsOf, type Past, type PerformanceProvider, type Question } from "../performanceProvider.ts";
import type { Point, Problem, Topic } from "../requests.ts";

/**
 * The form without separators is read the same way under every language setting of the session.
 * The quotes belong to the constant, since it is pasted into SQL as it is.
 */
const epoch = "'19700101'";

/**
 * `learn` reads these columns by position: the first eight as numbers, the last three as the names
 * of the login, the user and the database. A new column has to respect that split, or the
 * `slice(8)` there takes the wrong values.
 */
const facts = `
    SELECT CAST(SERVERPROPERTY('EngineEdition') AS int), CAST(SERVERPROPERTY('ProductMajorVersion') AS int),
      ${mssqlNow},
      (SELECT DATEDIFF(second, create_date, SYSDATETIME()) FROM sys.databases WHERE name = N'tempdb'), CAST(SERVERPROPERTY('IsHadrEnabled') AS int),
      HAS_PERMS_BY_NAME(NULL, NULL, 'VIEW SERVER STATE'), HAS_PERMS_BY_NAME(NULL, NULL, 'VIEW SERVER PERFORMANCE STATE'),
      ${hasDatabaseRight("VIEW DATABASE STATE")}, SUSER_SNAME(), USER_NAME(), DB_NAME()`;

/**
 * The start time in this view needs a right on the server's state, so it serves as the second
 * choice when the age of tempdb is unknown.
 */
const startedBefore = "SELECT DATEDIFF(second, sqlserver_start_time, GETDATE()) FROM sys.dm_os_sys_info";

/** The value of a counter. Counter names are padded with spaces, and object names begin with the instance's name if it has one. */
const counter = (name: string, instance = ""): string =>
    `MAX(CASE WHEN counter_name = N'${name}' AND instance_name = N'${instance}' THEN cntr_value END)`;

/**
 * Despite their names, the counters ending in "/sec" are running totals, so they go through
 * `rate`. The clock comes from the same query, in seconds, so that totals and time belong to the
 * same moment. The hit ratio is a plain reading that means nothing without its base.
 */
const counters: Question = {
    figures: ["memory", "statements", "log"],
    ask: oneRow(`
        SELECT (SELECT ms_ticks / 1000.0 FROM sys.dm_os_sys_info) AS clock, ${counter("Batch Requests/sec")} AS batches,
          ${counter("Log Bytes Flushed/sec", "_Total")} AS log, ${counter("Buffer cache hit ratio")} AS hit, ${counter("Buffer cache hit ratio base")} AS wanted
        FROM sys.dm_os_performance_counters`),
    values({ now, rate }) {
        // A missing base counts as zero, and a base of zero leaves the figure undefined instead of
        // dividing by it. With a hit value of 950 and a base of 1000, the result is 100 * 950 /
        // 1000 = 95 percent.
        const wanted = now("wanted") ?? 0;
        return {
            statements: rate("batches"),
            logBytes: rate("log"),
            found: wanted > 0 ? (100 * (now("hit") ?? Number.NaN)) / wanted : undefined,
        };
    },
};

/**
 * The left join keeps sessions without a request, so they count as connections but not as running.
 * DISTINCT is needed because a session with several requests appears in several rows. In the
 * patterns, `[_]` stands for a real underscore, which LIKE would otherwise take as any character.
 * The dashboard's own session is left out.
 */
const activity: Question = {
    figures: ["sessions", "waits"],
    ask: oneRow(`
        SELECT COUNT(DISTINCT s.session_id) AS connections, COUNT(r.session_id) AS running, COUNT(CASE WHEN r.wait_type LIKE N'LCK[_]%' THEN 1 END) AS lockWaits,
          COUNT(CASE WHEN r.wait_type LIKE N'PAGEIOLATCH[_]%' OR r.wait_type IN (N'IO_COMPLETION', N'ASYNC_IO_COMPLETION', N'WRITELOG') THEN 1 END) AS diskWaits
        FROM sys.dm_exec_sessions AS s LEFT JOIN sys.dm_exec_requests AS r ON r.session_id = s.session_id WHERE s.is_user_process = 1 AND s.session_id <> @@SPID`),
    values: ({ now }) => ({
        connections: now("connections"),
        running: now("running"),
        lockWaits: now("lockWaits"),
        diskWaits: now("diskWaits"),
    }),
};

/**
 * The two NULL arguments ask for the files of all databases, so the sums cover the whole server.
 * They are running totals, which is why both figures are rates.
 */
const files: Question = {
    figures: ["transfer"],
    ask: oneRow(`
        SELECT (SELECT ms_ticks / 1000.0 FROM sys.dm_os_sys_info) AS clock, SUM(num_of_bytes_read) AS bytesRead, SUM(num_of_bytes_written) AS bytesWritten
        FROM sys.dm_io_virtual_file_stats(NULL, NULL)`),
    values: ({ rate }) => ({ bytesRead: rate("bytesRead"), bytesWritten: rate("bytesWritten") }),
};

const replica: Question = {
    figures: ["replica"],
    // MAX makes one database that isn't synchronizing enough to set `missed` to 1. If the view has
    // no rows, both columns are NULL and nothing is thrown.
    async ask(ask) {
        const numbers =
            await oneRow(`SELECT MAX(secondary_lag_seconds) AS delay, MAX(CASE WHEN synchronization_state = 0 THEN 1 ELSE 0 END) AS missed
            FROM sys.dm_hadr_database_replica_states`)(ask);
        // This check comes before the delay is returned, because a delay alone wouldn't tell that
        // changes have stopped arriving. `problemOf` passes the message on as the text of the
        // problem.
        if (numbers.missed === 1) {
            throw new Error("A replica isn't being synchronized and receives no changes.");
        }
        return numbers;
    },
    values: ({ now }) => ({ replicaDelay: now("delay") }),
};

/**
 * DATEDIFF returns an int, which milliseconds since 1970 would overflow. So it counts seconds, and
 * the cast to bigint comes before the multiplication. The start of 2024 gives 1704067200 seconds
 * and then 1704067200000.
 */
const millisecondsOf = (time: string): string => `CAST(DATEDIFF(second, ${epoch}, ${time}) AS bigint) * 1000`;

/** The server records its load once a minute. Databases in the cloud have their own view, with a row for every 15 seconds. */
const past = (isCloud: boolean): Past => ({
    pace: isCloud ? 15_000 : 60_000,
    figure: "processor",
    series: "processor",
    // Both queries return the time in milliseconds and a percentage, oldest first. Ring buffer
    // records carry ticks instead of a time, so their distance to the current tick count is added
    // to the current time: a record 90000 ticks back gives -90 seconds. The inner query needs the
    // descending order to pick the newest 60 records, about an hour, and the outer one turns them
    // round.
    async ask(ask) {
        const rows = await rowsOf(
            ask,
            isCloud
                ? `SELECT ${millisecondsOf("end_time")}, avg_cpu_percent FROM sys.dm_db_resource_stats ORDER BY end_time`
                : `SELECT ${millisecondsOf("DATEADD(second, (b.timestamp - i.ms_ticks) / 1000, SYSUTCDATETIME())")},
                     b.x.value('(/Record/SchedulerMonitorEvent/SystemHealth/ProcessUtilization)[1]', 'int')
                   FROM (SELECT TOP (60) r.timestamp, CONVERT(xml, r.record) AS x FROM sys.dm_os_ring_buffers AS r
                     WHERE r.ring_buffer_type = N'RING_BUFFER_SCHEDULER_MONITOR' AND r.record LIKE N'%<SystemHealth>%' ORDER BY r.timestamp DESC) AS b
                   CROSS JOIN sys.dm_os_sys_info AS i ORDER BY b.timestamp`,
        );
        return rows.map(([at, percent]): Point => [Number(at), Number(percent)]);
    },
});

// These catalog views can be read by every login.
const sizes = catalogQuery(
    "database schema name bytes indexBytes rows whole",
    `SELECT '', x.schema_name, x.table_name, x.bytes, x.index_bytes, x.row_count, w.bytes
    FROM (SELECT SUM(CAST(f.size AS bigint)) * 8192 AS bytes FROM sys.database_files AS f) AS w LEFT JOIN (
    SELECT TOP (500) s.name AS schema_name, t.name AS table_name, SUM(a.total_pages) * CAST(8192 AS bigint) AS bytes,
      SUM(CASE WHEN p.index_id > 1 THEN a.total_pages ELSE 0 END) * CAST(8192 AS bigint) AS index_bytes,
      (SELECT SUM(r.rows) FROM sys.partitions AS r WHERE r.object_id = t.object_id AND r.index_id < 2) AS row_count
    FROM sys.tables AS t JOIN sys.schemas AS s ON s.schema_id = t.schema_id JOIN sys.partitions AS p ON p.object_id = t.object_id
    JOIN sys.allocation_units AS a ON a.container_id = CASE WHEN a.type = 2 THEN p.partition_id ELSE p.hobt_id END
    GROUP BY s.name, t.name, t.object_id ORDER BY 3 DESC) AS x ON 1 = 1 ORDER BY x.bytes DESC`,
);

/**
 * Style 1 writes the binary hash as text with a leading 0x. Eight bytes give 2 + 16 = 18
 * characters, which fit into the 20.
 */
const hash = "CONVERT(varchar(20), query_hash, 1)";
/**
 * The id becomes part of the SQL text, so everything but digits, the capitals A to F and x is
 * removed, and no quote can end the literal early. `0x1A'B` becomes `'0x1AB'`. Style 1 of CONVERT
 * writes capitals, so a hash from `query` passes unchanged.
 */
const hashText = (id: string): string => `'${id.replace(/[^\dA-Fx]/g, "")}'`;
/** Offsets count UTF-16 bytes from the start of the batch; -1 is the end of the batch. */
const ownText = `SUBSTRING(t.text, q.statement_start_offset / 2 + 1,
    (CASE WHEN q.statement_end_offset = -1 THEN DATALENGTH(t.text) ELSE q.statement_end_offset END - q.statement_start_offset) / 2 + 1)`;

export const mssqlPerformance: PerformanceProvider = {
    // The order matters here: the lock timeout comes first so that the catalog queries after it
    // give up after a second, and the facts come before everything that depends on version,
    // edition and rights.
    async learn(ask) {
        // A session that changes a table locks its entry in the catalog.
        await ask("SET LOCK_TIMEOUT 1000");
        const [row = []] = await rowsOf(ask, facts);
        // The texts at the end of the row are converted too, but the pattern stops at the eighth
        // value, and the next line reads them from the row itself.
        const [edition, version = 0, clock = 0, tempdbAge, hasReplicas, serverState, performanceState, databaseState] = row.map(numberOf);
        const [login = "", user = "", database = ""] = row.slice(8);
        const isCloud = edition === 5;
        // One of these rights is enough. Outside the cloud the third entry is `false`, which never
        // equals 1, so a right on the database alone doesn't count there.
        const hasRight = [serverState, performanceState, isCloud && databaseState].includes(1);
        // In the cloud, tempdb isn't in the list of databases.
        const uptime = tempdbAge ?? (hasRight ? numberOf((await rowsOf(ask, startedBefore).catch(() => []))[0]?.[0]) : undefined);
        // `clock` is in milliseconds and `uptime` in seconds. An uptime of 3600 puts the start
        // 3600000 before the clock. If neither source gave an uptime, the start stays undefined
        // and is left out below.
        const startedAt = uptime === undefined ? undefined : clock - uptime * 1000;
        // Version 16 split the performance views off into a right of their own, which is narrower
        // than the old one.
        const right = isCloud ? "VIEW DATABASE STATE" : version >= 16 ? "VIEW SERVER PERFORMANCE STATE" : "VIEW SERVER STATE";
        const missingRight: Problem = {
            text: "Your login can't see the server's state.",
            // Rights on the whole server can only be granted in master.
            mend: `${isCloud ? "" : "USE master; "}GRANT ${right} TO ${quotedName("mssql", isCloud ? user : login)};`,
        };
        // Sizes and the replica aren't in this list: sizes come from catalog views that need no
        // such right.
        const hidden: Topic[] = hasRight ? [] : ["processor", "sessions", "waits", "transfer", "memory", "statements", "log", "dearest"];
        return {
            server: { ...(startedAt !== undefined && { startedAt }) },
            clock,
            questions: hasRight ? { counters, activity, files, ...(hasReplicas === 1 && version >= 13 && { replica }) } : {},
            ...(hasRight && {
                past: past(isCloud),
                statements: {
                    since: startedAt ?? clock,
                    query: catalogQuery(
                        "id runs ms rows",
                        `SELECT TOP (5000) ${hash}, SUM(execution_count), SUM(total_elapsed_time) / 1000.0, SUM(total_rows) FROM sys.dm_exec_query_stats
                        GROUP BY query_hash ORDER BY 3 DESC`,
                    ),
                    // Several cached plans can share a hash. The row number keeps the one with the
                    // most elapsed time, so an id gets one text. The text is cut out of its batch
                    // by byte offsets: from 20 to 58 it starts at character 11 and has (58 - 20) /
                    // 2 + 1 = 20 characters. `ids` must not be empty, as `IN ()` isn't valid SQL.
                    async texts(ask, ids) {
                        const rows = await rowsOf(
                            ask,
                            `SELECT id, text, DB_NAME(dbid) FROM (SELECT ${hash} AS id, ${ownText} AS text, t.dbid,
                              ROW_NUMBER() OVER (PARTITION BY q.query_hash ORDER BY q.total_elapsed_time DESC) AS place
                              FROM sys.dm_exec_query_stats AS q CROSS APPLY sys.dm_exec_sql_text(q.sql_handle) AS t
                              WHERE ${hash} IN (${ids.map(hashText).join(", ")})) AS found WHERE place = 1`,
                        );
                        // The database is left out where the server doesn't know which one a text
                        // belongs to.
                        return new Map(rows.map(([id, text, database]) => [id!, { text: text!, ...(database && { database }) }]));
                    },
                },
            }),
            sizes,
            database,
            problems: Object.fromEntries(hidden.map((topic) => [topic, missingRight])),
            // A right can also turn out to be missing when a question is asked. In the cloud such
            // an error gets its own grant, and every other error keeps its message.
            problemOf: (error) =>
                isCloud && isHiddenState(error) ? { text: missingRight.text, mend: azureStateGrant(login) } : { text: error.message },
        };
    },
    // The offsets limit the plan to the one statement instead of its whole batch. Entries without
    // a stored plan are skipped, so a slower choice of plan can't hide another that exists. The
    // result is undefined if no plan is left in the cache.
    async keptPlan(ask, id) {
        const text = `
            SELECT TOP (1) p.query_plan FROM sys.dm_exec_query_stats AS q
            CROSS APPLY sys.dm_exec_text_query_plan(q.plan_handle, q.statement_start_offset, q.statement_end_offset) AS p
            WHERE ${hash} = ${hashText(id)} AND p.query_plan IS NOT NULL ORDER BY q.total_elapsed_time DESC`;
        return (await rowsOf(ask, text))[0]?.[0];
    },
};
