/*
 * Tests how drafts of access policies convert, check and merge what the user types. After the
 * first test, which covers the times alone, stored policies are turned into a draft, edited, and
 * mostly turned back with `wantedAccess` to compare what would be saved.
 */
import { afterAll, expect, test, vi } from "vitest";
import type { ReadAcl } from "../../../backend/azure-storage/properties/resourceAclPort.ts";
import { accessDraft, limitText, newPolicy, policyNote, policyProblem, rebase, wantedAccess, withClock } from "./accessDraft.ts";
import { withPermission } from "./permissionWords.ts";
import { otherClock, readMoment, writeMoment } from "./typedMoments.ts";

// The expected "own" times and the skipped hour below rely on this time zone.
vi.stubEnv("TZ", "Europe/Berlin");
afterAll(() => void vi.unstubAllEnvs());

/**
 * The first start has seven decimals, more than a Date can hold, and its end has no time of day.
 * Passing either through a Date would change its text.
 */
const read: ReadAcl = {
    publicAccess: "none",
    policies: [
        { id: "exact", startsOn: "2026-03-29T00:59:59.9999999Z", expiresOn: "2027-12-31", permissions: "wr" },
        { id: "endless", permissions: "rl" },
    ],
    changed: 0,
};
/**
 * `wantedAccess` doesn't return `changed`, so the expected value leaves it out.
 */
const { changed: _, ...access } = read;

test("times can be typed in either time zone, and a time skipped by the clock is invalid", () => {
    // Months count from 0: this is 30 June, 22:30 UTC, which is already 1 July in Berlin, two
    // hours ahead in summer.
    const summer = Date.UTC(2027, 5, 30, 22, 30);
    expect([writeMoment(summer, "own"), writeMoment(summer, "utc")]).toEqual(["2027-07-01 00:30", "2027-06-30 22:30"]);
    expect(otherClock(summer, "own", summer - 6.2 * 86_400_000)).toBe("2027-06-30 22:30 UTC, in 6 days");
    for (const clock of ["own", "utc"] as const) {
        expect(readMoment(writeMoment(summer, clock), clock)).toBe(summer);
    }
    // On that day, clocks go forward from 02:00 to 03:00.
    expect([readMoment("2027-03-28 02:30", "own"), readMoment("2027-02-30", "utc"), readMoment("soon", "own")]).toEqual([
        undefined,
        undefined,
        undefined,
    ]);
    // UTC skips no hour, so the same text is valid there.
    expect(readMoment("2027-03-28 02:30", "utc")).toBe(Date.UTC(2027, 2, 28, 2, 30));
});

test("unchanged policies keep every digit, in whichever time zone they are shown", () => {
    const draft = accessDraft(read);
    expect(wantedAccess(draft, "own")).toEqual(access);
    expect(wantedAccess(withClock(draft, "own", "utc"), "utc")).toEqual(access);

    const [exact, endless] = draft.policies;
    // The shown text lacks the seconds. Typing it again counts as no change, so the exact start is
    // still saved.
    const typedBack = { ...exact!, startsOn: limitText(exact!, "startsOn", "own") };
    expect(wantedAccess({ ...draft, policies: [typedBack, endless!] }, "own")).toEqual(access);
    // The original order "wr" has to survive adding and removing a permission.
    expect(withPermission(withPermission("wr", "l", true), "l", false)).toBe("wr");

    const typed = { ...draft, policies: [exact!, { ...endless!, expiresOn: "2027-07-01 00:30" }] };
    // Converting the typed time to UTC first must save the same moment.
    for (const [given, clock] of [[typed, "own"] as const, [withClock(typed, "own", "utc"), "utc"] as const]) {
        expect(wantedAccess(given, clock).policies[1]).toEqual({ id: "endless", expiresOn: "2027-06-30T22:30:00.000Z", permissions: "rl" });
    }
});

test("missing and past expiry times are pointed out, and names must be unique", () => {
    const draft = accessDraft(read);
    const [exact, endless] = draft.policies;
    expect(policyNote(endless!, "utc")).toMatch(/^It has no expiry/);
    // The last argument stands in for the current time, three days after midnight UTC on
    // 2027-12-31.
    expect(policyNote(exact!, "utc", Date.UTC(2028, 0, 3))).toBe("It ended 3 days ago: addresses that refer to it don't work.");
    // The trailing space shows that names are compared trimmed. The new policy's random key tells
    // it apart from the one it clashes with.
    const twin = { ...newPolicy(), id: "exact " };
    const all = { ...draft, policies: [...draft.policies, twin] };
    expect(policyProblem(twin, all, "utc")).toBe("Two are called exact.");
    expect(policyProblem({ ...endless!, expiresOn: "tomorrow" }, draft, "utc")).toMatch(/^A time is written/);
});

test("the user's changes are applied to a list that somebody else has changed in the meantime", () => {
    const draft = accessDraft(read);
    // The user restricts "exact", removes "endless" by leaving it out, and adds "mine".
    const own = {
        ...draft,
        policies: [
            { ...draft.policies[0]!, permissions: "r" },
            { ...newPolicy(), id: "mine" },
        ],
    };
    const present: ReadAcl = {
        ...read,
        publicAccess: "blob",
        policies: [{ ...read.policies[0]!, expiresOn: "2030-01-01" }, read.policies[1]!, { id: "theirs", permissions: "d" }],
    };
    // "endless" stays removed because it was in the old list, while "theirs" is new and therefore
    // kept. "mine" comes last, and its empty expiry is omitted.
    expect(wantedAccess(rebase(own, read, present), "utc")).toEqual({
        publicAccess: "blob",
        policies: [
            { ...read.policies[0]!, expiresOn: "2030-01-01", permissions: "r" },
            { id: "theirs", permissions: "d" },
            { id: "mine", permissions: "r" },
        ],
    });
});
