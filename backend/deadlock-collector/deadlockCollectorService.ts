import { askCatalog, catalogQuery, type AskRows } from "../catalogQuery.ts";
import { mssqlNow } from "../mssqlTimes.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { CollectedDeadlocks } from "./requests.ts";

/** If the server has more, only the newest ones are read. */
const mostDeadlocks = 500;
/** In characters. The analyzer accepts 32 MiB. */
const mostText = 15_000_000;

export interface TimeWindow {
    /** Inclusive, in the format of events: "2027-01-01T08:26:24.698Z". */
    from: string;
    /** Exclusive. */
    to: string;
}

/** The last `hours` before `now` (ms since 1970, by the server's clock), or all time if `hours` is missing. */
export function resolveWindow(hours: number | undefined, now: number): TimeWindow {
    if (hours !== undefined && !(hours > 0 && hours <= 24 * 366)) {
        throw new Error(`Deadlocks can be collected for a period of one hour to one year, not for ${hours} hours.`);
    }
    return { from: new Date(hours === undefined ? 0 : now - hours * 3_600_000).toISOString(), to: new Date(now + 1).toISOString() };
}

/** Every event begins with its name and its time. Extracting that text is faster than parsing the XML. */
const eventTime = "SUBSTRING(f.event_data, CHARINDEX(N'timestamp=\"', f.event_data) + 11, 24)";
const files = "sys.fn_xe_file_target_read_file(N'system_health*.xel', NULL, NULL, NULL) AS f";

const queries = {
    server: catalogQuery("now edition", `SELECT ${mssqlNow}, CAST(SERVERPROPERTY('EngineEdition') AS int)`),
    files: ({ from, to }: TimeWindow) =>
        catalogQuery(
            "at event",
            `SELECT TOP (${mostDeadlocks}) x.event_time, x.event_data FROM (SELECT ${eventTime} AS event_time, f.event_data FROM ${files}
                WHERE f.object_name = N'xml_deadlock_report') AS x
            WHERE x.event_time >= N'${from}' AND x.event_time < N'${to}' ORDER BY x.event_time DESC`,
        ),
    oldest: catalogQuery("at", `SELECT MIN(${eventTime}) FROM ${files}`),
    // Memory has the events of the last few seconds, which haven't been written to the files yet.
    memory: catalogQuery(
        "at event",
        `SELECT e.x.value('@timestamp', 'nvarchar(30)'), CONVERT(nvarchar(max), e.x.query('.')) FROM (SELECT CONVERT(xml, t.target_data) AS target
            FROM sys.dm_xe_session_targets AS t JOIN sys.dm_xe_sessions AS s ON s.address = t.event_session_address
            WHERE s.name = N'system_health' AND t.target_name = N'ring_buffer') AS r
        CROSS APPLY r.target.nodes('/RingBufferTarget/event[@name="xml_deadlock_report"]') AS e(x)`,
    ),
};

interface DeadlockEvent {
    at: string;
    event: string;
}

/** An event can be in the files and in memory, with small differences in the text. */
const keyOf = ({ at, event }: DeadlockEvent): string => `${at} ${/<process id="([^"]*)"/.exec(event)?.[1]}`;

const orRefusal = async <Answer>(answer: Promise<Answer>): Promise<Answer | StatementError> => {
    try {
        return await answer;
    } catch (error) {
        if (error instanceof StatementError) {
            return error;
        }
        throw error;
    }
};

/** Reads the deadlocks that SQL Server records by default, in an event session that runs from its start. */
export async function collectDeadlocks(ask: AskRows, hours?: number): Promise<CollectedDeadlocks> {
    const [server] = await askCatalog(ask, queries.server);
    if (server!.edition === "5") {
        throw new Error("Azure SQL Database doesn't record deadlocks by default. Create an event session that records them first.");
    }
    const window = resolveWindow(hours, Number(server!.now));
    const fromFiles = await orRefusal(askCatalog(ask, queries.files(window)));
    const fromMemory = await orRefusal(askCatalog(ask, queries.memory));
    if (fromFiles instanceof StatementError && fromMemory instanceof StatementError) {
        throw fromFiles;
    }
    const oldest = fromFiles instanceof StatementError ? undefined : await orRefusal(askCatalog(ask, queries.oldest));
    const found = new Map<string, DeadlockEvent>();
    for (const source of [fromFiles, fromMemory]) {
        for (const event of source instanceof StatementError ? [] : source) {
            if (event.at >= window.from && event.at < window.to && !found.has(keyOf(event))) {
                found.set(keyOf(event), event);
            }
        }
    }
    const events = [...found.values()].toSorted((one, other) => Date.parse(other.at) - Date.parse(one.at));
    let length = 0;
    const kept = events.filter(({ event }, at) => at < mostDeadlocks && (length += event.length) <= mostText);
    return {
        count: kept.length,
        isCut: kept.length < events.length || (!(fromFiles instanceof StatementError) && fromFiles.length === mostDeadlocks),
        report: `<events>\n${kept.map(({ event }) => event).join("\n")}\n</events>`,
        ...(Array.isArray(oldest) && oldest[0]?.at && { since: Date.parse(oldest[0].at) }),
    };
}
