// What of a server's figures matters most now, in a sentence. It says what was read, and guesses nothing.
import type { SeriesId } from "../../backend/performance-dashboard/figures.ts";
import type { Point } from "../../backend/performance-dashboard/requests.ts";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import type { SeenServer } from "./performanceStore.ts";
import { pointAt } from "./lines.ts";
import { clock } from "./values.ts";

export interface Finding {
    sentence: string;
    more?: string;
    /** The page of the server's sessions says who. */
    isAboutSessions?: boolean;
}

const minute = 60_000;
/** With less to compare with, nothing has risen. */
const shortestPast = 5 * minute;

/** What may rise, with how it is called and the value below which a rise doesn't matter. */
const risers: [series: SeriesId, name: string, floor: number][] = [
    ["bytesRead", "Reads from the disk", 5 * 1024 ** 2],
    ["bytesWritten", "Writes to the disk", 5 * 1024 ** 2],
    ["processor", "The load of the processor", 30],
    ["running", "Running statements", 4],
    ["logBytes", "Writes into the log", 5 * 1024 ** 2],
];

const middle = (values: number[]): number => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

/** How many times as much the last minute has as the usual before, and since when. */
export function riseOf(line: readonly Point[], floor: number): { times: number; since: number } | undefined {
    const end = line.at(-1)?.[0] ?? 0;
    const now = middle(line.filter(([at]) => at > end - minute).map(([, value]) => value));
    const usual = middle(line.map(([, value]) => value));
    const times = now / Math.max(usual, floor / 4);
    if (line.length === 0 || end - line[0]![0] < shortestPast || now < floor || times < 2) {
        return undefined;
    }
    const isHigh = ([, value]: Point): boolean => value > (now + usual) / 2;
    // A single low value in between doesn't end it.
    let from = line.length - 1;
    while (from > 0 && (isHigh(line[from - 1]!) || (from > 1 && isHigh(line[from - 2]!)))) {
        from--;
    }
    return { times, since: line[from]![0] };
}

/** Since when a line is above zero without a break; nothing unless it has been so twice. */
function aboveZeroSince(line: readonly Point[]): number | undefined {
    const first = line.findLastIndex(([, value]) => value === 0) + 1;
    return first < line.length - 1 ? line[first]![0] : undefined;
}

export function findingOf({ points = {}, server, dearest, problems = {}, readAt = 0 }: SeenServer): Finding | undefined {
    const latest = (series: SeriesId): number => pointAt(points[series] ?? [], series, readAt)?.[1] ?? 0;
    const [top] = dearest?.lately?.statements ?? [];
    const share =
        top && top.share >= 0.3
            ? `One statement took ${Math.round(top.share * 100)} % of the time of all within the last hour.`
            : undefined;
    const connections = latest("connections");
    if (server?.mostSessions !== undefined && connections >= server.mostSessions * 0.9) {
        return {
            sentence: `${connections} of ${server.mostSessions} sessions are taken.`,
            more: "When none is left, the server refuses whoever wants to connect.",
            isAboutSessions: true,
        };
    }
    const waiting = latest("lockWaits");
    const waitingSince = aboveZeroSince(points.lockWaits ?? []);
    if (waiting > 0 && waitingSince !== undefined) {
        return {
            sentence: `${counted(waiting, "session")} ${waiting === 1 ? "is" : "are"} waiting for a lock.`,
            more: `At least one session has been waiting at every reading since ${clock(waitingSince)}.`,
            isAboutSessions: true,
        };
    }
    if (problems.replica && problems.replica.mend === undefined) {
        return { sentence: problems.replica.text };
    }
    if (latest("replicaDelay") >= 60) {
        return {
            sentence: `The replica is ${shownDuration(latest("replicaDelay") * 1000)} behind.`,
            more: "Queries there don't see later changes.",
        };
    }
    const risen = risers
        .flatMap(([series, name, floor]) => {
            const rise = riseOf(points[series] ?? [], floor);
            return rise ? [{ ...rise, name }] : [];
        })
        .toSorted((one, other) => other.times - one.times)[0];
    if (risen) {
        return { sentence: `${risen.name}: ${Math.floor(risen.times)} times the usual value since ${clock(risen.since)}.`, more: share };
    }
    if (!points.running?.length) {
        return undefined;
    }
    const running = latest("running");
    return {
        sentence:
            running === 0
                ? "No statement is running."
                : `${counted(running, "statement")} ${running === 1 ? "is" : "are"} running, and ${waiting > 0 ? "none has been waiting for long" : "nobody is waiting for a lock"}.`,
        more: share,
    };
}
