/*
 * Reads the load of a MySQL or MariaDB server from its status variables, process list and
 * performance schema, and turns it into the figures of the performance dashboard. The two servers
 * renamed statements, tables and rights at different versions, so `learn` first works out which
 * server and version it faces and hands the fitting names to the functions that build the
 * questions. Statement statistics exist only while the performance schema is on. Errors that mean
 * a refused right are answered with the GRANT that helps.
 */
import { accountInSql } from "../../../language/sqlTexts.ts";
import { catalogQuery } from "../../catalogQuery.ts";
import { freshStatistics } from "../../mysqlQueries.ts";
import type { StatementError } from "../../sessions/backendSession.ts";
import {
    namedRows,
    numberOf,
    oneRow,
    percentOf,
    rowsOf,
    type PerformanceProvider,
    type Question,
    type StatementSource,
} from "../performanceProvider.ts";
import { cutMark, type Problem, type Topic } from "../requests.ts";

/**
 * `values` below looks these up by exactly this spelling, so a variable that is read there has to
 * be listed here as well.
 */
const names = [
    "Threads_connected",
    "Threads_running",
    "Questions",
    "Innodb_row_lock_current_waits",
    "Innodb_data_pending_reads",
    "Innodb_data_pending_writes",
    "Innodb_data_read",
    "Innodb_data_written",
    "Innodb_buffer_pool_read_requests",
    "Innodb_buffer_pool_reads",
    "Innodb_os_log_written",
];

/**
 * The server's own figures don't include waits for tables, and count the event scheduler and replicas as running, even if those are only
 * waiting.
 */
const processes = (list: string): string => `
    select sum(info is null and command not in ('Sleep', 'Daemon') and state like '%waiting%') + (@@event_scheduler = 'ON') as idle,
        sum(state regexp '^waiting for .*lock$|^user lock') as tableWaits
    from ${list}`;

/** `list` is the table with the sessions. */
const status = (list: string): Question => ({
    figures: ["processor", "sessions", "waits", "transfer", "memory", "statements", "log"],
    // Two results are merged into one set of numbers: one row per status variable, and a single
    // row with `idle` and `tableWaits`. They are read one after the other, so they can differ by a
    // moment.
    ask: async (ask) => ({
        ...(await namedRows(`show global status where variable_name in (${names.map((name) => `'${name}'`).join(", ")})`)(ask)),
        ...(await oneRow(processes(list))(ask)),
    }),
    values({ now, rate }) {
        // Requests include those that missed the buffer pool, so the hits are the difference. With
        // 1000 requests and 20 misses a second, `percentOf` gets 980 and 20. The difference is
        // kept from going below zero.
        const missed = rate("Innodb_buffer_pool_reads");
        const wanted = rate("Innodb_buffer_pool_read_requests");
        // The 1 is the dashboard's own connection, which is counted as connected and running. With
        // 5 running threads and 2 idle ones, 5 - 1 - 2 = 2 remain. The lower bound matters because
        // both numbers come from separate queries. A missing variable gives NaN and not zero.
        const others = (name: string, idle = 0): number => Math.max(0, (now(name) ?? Number.NaN) - 1 - idle);
        const rowWaits = now("Innodb_row_lock_current_waits");
        // Without the row lock variable, lock waits stay undefined rather than showing the table
        // waits alone as if they were the total.
        return {
            connections: others("Threads_connected"),
            running: others("Threads_running", now("idle")),
            lockWaits: rowWaits === undefined ? undefined : rowWaits + (now("tableWaits") ?? 0),
            diskWaits: (now("Innodb_data_pending_reads") ?? 0) + (now("Innodb_data_pending_writes") ?? 0),
            statements: rate("Questions"),
            bytesRead: rate("Innodb_data_read"),
            bytesWritten: rate("Innodb_data_written"),
            found: missed !== undefined && wanted !== undefined ? percentOf(Math.max(0, wanted - missed), missed) : undefined,
            logBytes: rate("Innodb_os_log_written"),
        };
    },
});

/** The statement has had two names, and its column three. */
const replica = (statement: string): Question => ({
    figures: ["replica"],
    // The result has one row per source the server replicates from, and none if it isn't a
    // replica. In that case there are no numbers and also no error.
    async ask(ask) {
        const [result] = (await ask(statement)).results;
        // The column is searched by name because its position differs between versions, and the
        // pattern accepts both of its names.
        const at = result?.columns.findIndex(({ name }) => /^seconds_behind_(?:source|master)$/i.test(name)) ?? -1;
        if (!result || result.rows.length === 0) {
            return {};
        }
        const delays = result.rows.map((row) => numberOf(row[at]));
        // The server reports NULL as the delay when replication isn't running. One such row is
        // enough to throw, even if other sources still deliver, since the maximum below would hide
        // it.
        if (delays.includes(undefined)) {
            throw new Error("The replica has stopped and no longer receives changes from its source.");
        }
        // The cast holds because undefined values were ruled out above. The slowest source
        // decides: delays of 0 and 12 seconds give 12.
        return { delay: Math.max(...(delays as number[])) };
    },
    values: ({ now }) => ({ replicaDelay: now("delay") }),
});

/**
 * Both lengths can be NULL, and a sum with NULL would be NULL too, so each is replaced by zero on
 * its own. The order uses the fourth column, the total of data and indexes.
 */
const sizes = catalogQuery(
    "database schema name bytes indexBytes rows whole",
    `select table_schema, '', table_name, ifnull(data_length, 0) + ifnull(index_length, 0), ifnull(index_length, 0), ifnull(table_rows, 0), ''
    from information_schema.tables
    where table_type = 'BASE TABLE' and table_schema not in ('mysql', 'sys', 'performance_schema', 'information_schema') order by 4 desc`,
);

/**
 * The server only keeps the beginning of long statements. What is left may still be a valid statement, so it would have a plan, but a wrong
 * one. Each word takes two bytes of the server's limit, and a name its own length, too. A name that doesn't fit is usually shorter than this.
 */
const longestLeftOut = 70;

/**
 * Quoted names are matched first, so that one with spaces counts as a single word. "SELECT * FROM
 * `orders` WHERE `id` = ?" has 8 words, which makes 16, plus 8 and 4 bytes for the names: 28. With
 * a limit of 1024, that is far below 1024 - 70 = 954, so the text is complete. An empty text
 * counts as 0.
 */
const isCut = (text: string, limit: number): boolean =>
    (text.match(/`(?:[^`]|``)*`|\S+/g) ?? []).reduce((sum, word) => sum + (word.startsWith("`") ? Buffer.byteLength(word) : 0) + 2, 0)
    > limit - longestLeftOut;

/** `hasSamples` is whether the server stores an original text next to the one without values, as MySQL does. */
const statementSource = (since: number, hasSamples: boolean): StatementSource => ({
    since,
    query: catalogQuery(
        "id runs ms rows",
        `select concat_ws('.', digest, schema_name), count_star, sum_timer_wait / 1e9, sum_rows_sent + sum_rows_affected
        from performance_schema.events_statements_summary_by_digest order by sum_timer_wait desc limit 5000`,
    ),
    // The ids must be built exactly as in `query`, or no row is found. `concat_ws` skips NULL, so
    // a statement that ran without a default database has its digest alone as id. The ids are sent
    // as parameters, with one question mark for each.
    async texts(ask, ids) {
        // A sample close to the server's limit for texts may have been cut, and then its plan
        // would be wrong. Such a sample is blanked out, and the map below leaves it out.
        const sample = "if(length(query_sample_text) > @@performance_schema_max_sql_text_length - 16, '', query_sample_text)";
        const text = `
            select concat_ws('.', digest, schema_name), digest_text, ${hasSamples ? sample : "''"}, schema_name, @@max_digest_length
            from performance_schema.events_statements_summary_by_digest where concat_ws('.', digest, schema_name) in (${ids.map(() => "?").join(", ")})`;
        const rows = await rowsOf(ask, { text, parameters: ids });
        return new Map(
            rows.map(([id = "", text = "", sample, database, limit]) => [
                id,
                {
                    // Statements that no longer fit into the server's list are counted together.
                    text: isCut(text, Number(limit)) ? `${text.trimEnd()}${cutMark}` : text || "All other statements",
                    ...(sample && { sample }),
                    ...(database && { database }),
                },
            ]),
        );
    },
});

const isOff: Problem = {
    text: "The server only records the time of statements if its performance schema is on, and it is off. Add this to its settings below [mysqld], and restart the server.",
    mend: "performance_schema = ON",
};

export const mysqlPerformance: PerformanceProvider = {
    async learn(ask, name) {
        const isMariadb = name.startsWith("MariaDB");
        // The first element of the match is the whole version and is skipped. "8.0.36" becomes
        // 80036 and "10.5.1" becomes 100501, so versions compare as plain numbers. If no version
        // is found, all parts are 0 and the oldest names are used.
        const [, major = 0, minor = 0, patch = 0] = (/(\d+)\.(\d+)\.(\d+)/.exec(name) ?? []).map(Number);
        const version = major * 10_000 + minor * 100 + patch;
        const [row = []] = await rowsOf(
            ask,
            "select unix_timestamp(now(3)) * 1000, @@max_connections, @@performance_schema, current_user()",
        );
        const [clock = 0, mostSessions, hasSchema] = row.map(numberOf);
        // `current_user()` is the account that the server matched the login to, and rights are
        // granted to that account. It may differ from the name the login came with.
        const user = accountInSql(String(row[3]));
        const { Uptime: uptime = 0 } = await namedRows("show global status like 'Uptime'")(ask);
        const startedAt = clock - uptime * 1000;
        // A failure here is swallowed on purpose, so that it can't keep the rest of the dashboard
        // from loading.
        if (!isMariadb && version >= 80_000) {
            await ask(freshStatistics).catch(() => {});
        }
        // The limits are 10.5.1 for MariaDB and 8.0.22 for MySQL. The same flag picks the replica
        // statement, MySQL's process list and the name of MariaDB's right, so these change
        // together.
        const isNewName = version >= (isMariadb ? 100_501 : 80_022);
        const grant = (right: string, text: string): Problem => ({ text, mend: `GRANT ${right} TO ${user};` });
        const refusals: Partial<Record<Topic, Problem>> = {
            replica: grant(
                isMariadb && isNewName ? "SLAVE MONITOR ON *.*" : "REPLICATION CLIENT ON *.*",
                "Your login can't see whether this server is a replica.",
            ),
            dearest: grant("SELECT ON performance_schema.*", "Your login can't see the server's statement statistics."),
        };
        // The process list of the performance schema is chosen only if that schema is on, since it
        // would otherwise have nothing to show. Without it, `statements` is missing as well and
        // the problem explains how to turn it on.
        return {
            server: { startedAt, ...(mostSessions !== undefined && { mostSessions }) },
            clock,
            questions: {
                status: status(
                    !isMariadb && isNewName && hasSchema === 1 ? "performance_schema.processlist" : "information_schema.processlist",
                ),
                replica: replica(isNewName ? "show replica status" : "show slave status"),
            },
            ...(hasSchema === 1 && { statements: statementSource(startedAt, !isMariadb && version >= 80_000) }),
            sizes,
            problems: hasSchema === 1 ? {} : { dearest: isOff },
            // The four codes are the server's ways of denying access. A refusal gets a grant only
            // for the topics in `refusals`: 1227 for the replica names the right to grant, while
            // the same code for sizes falls through to the server's message.
            problemOf(error, topic) {
                const { code, message } = error as StatementError;
                const isRefused = code === "1142" || code === "1227" || code === "1044" || code === "1045";
                return (isRefused && refusals[topic]) || { text: message };
            },
        };
    },
};
