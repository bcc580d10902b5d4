/*
 * Checks which sentence findingOf picks for a server's page. Each case pairs a server's figures
 * with the expected headline: line builds readings five seconds apart, and calm is the quiet base
 * to which a case adds its own series. All cases are judged at the same moment, so a line that
 * ends earlier counts as old.
 */
import { expect, test } from "vitest";
import type { Point } from "../../backend/performance-dashboard/requests.ts";
import { findingOf } from "./findings.ts";
import type { SeenServer } from "./performanceStore.ts";

/**
 * Local time, because the expected "09:05" is also formatted in local time.
 */
const start = new Date(2027, 0, 4, 9).getTime();
const beat = 5000;
/** A line with one value for each minute; undefined values weren't read. */
const line = (...minutes: (number | undefined)[]): Point[] =>
    minutes.flatMap((value, minute) =>
        value === undefined ? [] : Array.from({ length: 12 }, (_, at): Point => [start + minute * 60_000 + at * beat, value]),
    );
const megabytes = 1024 ** 2;

test("the page's headline shows what matters most, and when it began", () => {
    const calm = { running: line(3, 3, 3, 3, 3, 3, 3, 3), lockWaits: line(0, 0, 0, 0, 0, 0, 0, 0) };
    // The last reading of an eight-minute line, 7 min 55 s after the start.
    const readAt = start + 8 * 60_000 - beat;
    // In the case with a rise, 60 of the 96 readings are 10 MB and 36 are 32 MB. The median is
    // thus 10 and the last minute 32, and 3.2 is rounded down to 3. The higher values begin with
    // the sixth minute, at 09:05.
    const cases: [SeenServer, string][] = [
        [{ points: calm }, "3 statements are running, and nobody is waiting for a lock."],
        [{ points: { ...calm, lockWaits: line(0, 0, 0, 0, 0, 0, 2, 1) } }, "1 session is waiting for a lock."],
        [{ points: { ...calm, lockWaits: [...line(0, 0), [readAt, 1]] } }, "3 statements are running, and none has been waiting for long."],
        [
            { points: { ...calm, bytesRead: line(10, 10, 10, 10, 10, 32, 32, 32).map(([at, value]) => [at, value * megabytes]) } },
            "Reads from the disk: 3 times the usual value since 09:05.",
        ],
        // One value is too low to matter, and the other line is too short to know what is usual.
        [
            { points: { ...calm, bytesRead: line(1, 1, 1, 1, 1, 1, 9000, 9000) } },
            "3 statements are running, and nobody is waiting for a lock.",
        ],
        [
            { points: { ...calm, bytesRead: line(undefined, undefined, undefined, undefined, 0, 0, 9e9, 9e9) } },
            "3 statements are running, and nobody is waiting for a lock.",
        ],
        [
            {
                points: { ...calm, connections: line(91, 91, 91, 91, 91, 91, 95, 95) },
                server: { name: "", startedAt: 0, mostSessions: 100 },
            },
            "95 of 100 sessions are in use.",
        ],
        // The replica was removed an hour ago.
        [{ points: { ...calm, replicaDelay: line(500) } }, "3 statements are running, and nobody is waiting for a lock."],
        [{ points: { ...calm, replicaDelay: line(0, 0, 0, 0, 0, 0, 30, 90) } }, "The replica is 1 min 30 s behind."],
    ];
    // Comparing all sentences in one assertion shows every wrong case at once.
    expect(cases.map(([seen]) => findingOf({ ...seen, readAt })?.sentence)).toEqual(cases.map(([, sentence]) => sentence));
});
