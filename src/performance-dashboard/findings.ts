// Finds what matters most in a server's current figures, as a sentence. It only states what was read, without guessing at causes.
import type { SeriesId } from "../../backend/performance-dashboard/figures.ts";
import type { Point } from "../../backend/performance-dashboard/requests.ts";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import type { SeenServer } from "./performanceStore.ts";
import { pointAt } from "./lines.ts";
import { clock } from "./values.ts";

export interface Finding {
    sentence: string;
    more?: string;
    /** Whether the page with the server's sessions has more details. */
    isAboutSessions?: boolean;
}

const minute = 60_000;
/** A line needs at least this much history (ms) before it can have a rise. */
const shortestPast = 5 * minute;

/** Lines that can rise, with their names and the value below which a rise doesn't matter. */
const risers: [series: SeriesId, name: string, floor: number][] = [
    ["bytesRead", "Reads from the disk", 5 * 1024 ** 2],
    ["bytesWritten", "Writes to the disk", 5 * 1024 ** 2],
    ["processor", "Processor load", 30],
    ["running", "Running statements", 4],
    ["logBytes", "Writes to the log", 5 * 1024 ** 2],
];

const middle = (values: number[]): number => values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

/** How many times higher than usual the last minute is, and since when. */
export function riseOf(line: readonly Point[], floor: number): { times: number; since: number } | undefined {
    const end = line.at(-1)?.[0] ?? 0;
    const now = middle(line.filter(([at]) => at > end - minute).map(([, value]) => value));
    const usual = middle(line.map(([, value]) => value));
    const times = now / Math.max(usual, floor / 4);
    if (line.length === 0 || end - line[0]![0] < shortestPast || now < floor || times < 2) {
        return undefined;
    }
    const isHigh = ([, value]: Point): boolean => value > (now + usual) / 2;
    // A single low value doesn't end the rise.
    let from = line.length - 1;
    while (from > 0 && (isHigh(line[from - 1]!) || (from > 1 && isHigh(line[from - 2]!)))) {
        from--;
    }
    return { times, since: line[from]![0] };
}

/** Since when a line has been above zero without a break; undefined until it has been for two readings. */
function aboveZeroSince(line: readonly Point[]): number | undefined {
    const first = line.findLastIndex(([, value]) => value === 0) + 1;
    return first < line.length - 1 ? line[first]![0] : undefined;
}

export function findingOf({ points = {}, server, dearest, problems = {}, readAt = 0 }: SeenServer): Finding | undefined {
    const latest = (series: SeriesId): number => pointAt(points[series] ?? [], series, readAt)?.[1] ?? 0;
    const [top] = dearest?.lately?.statements ?? [];
    const share =
        top && top.share >= 0.3
            ? `One statement took ${Math.round(top.share * 100)} % of the time of all statements within the last hour.`
            : undefined;
    const connections = latest("connections");
    if (server?.mostSessions !== undefined && connections >= server.mostSessions * 0.9) {
        return {
            sentence: `${connections} of ${server.mostSessions} sessions are in use.`,
            more: "When none are left, the server refuses new connections.",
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
