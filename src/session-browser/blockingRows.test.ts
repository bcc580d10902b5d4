/*
 * Checks how sessions are arranged by who blocks whom, and the sentences that are made from that
 * arrangement. The chain cases are written as short strings of waits and compared as strings of
 * indented rows; the others build sessions directly and look at the order or the words.
 */
import { expect, test } from "vitest";
import { readsList, type ServerSession } from "../../backend/session-browser/sessionTypes.ts";
import { blockingRows } from "./blockingRows.ts";
import { whatMatters } from "./sessionWords.ts";

/**
 * Waits by default and has no times, so a test adds only the fields that it is about.
 */
const session = (id: string, does: ServerSession["does"] = "waits"): ServerSession => ({
    id,
    started: "",
    user: "",
    program: "",
    host: "",
    database: "",
    does,
    statement: "",
});
/** "b a" means that session b waits for session a. Another session, "runs", is running. */
const shown = (waits: string): string[] => {
    const pairs = waits.split(", ").map((wait) => wait.split(" ") as [string, string]);
    // Ids in the order of their first mention: "b a, c b" gives b, a, c. "system" is left out of
    // the sessions but stays in the waits, as a holder that isn't listed.
    const ids = [...new Set(pairs.flat())].filter((id) => id !== "system");
    // Earlier pairs get longer waits, so sessions behind the same one keep the order in which they
    // are written. In the result, each dash is a level and the number counts the sessions behind a
    // head: "a 4", "-b".
    return blockingRows(
        [...ids.map((id) => session(id)), session("runs", "runs")],
        pairs.map(([waiting, blocking], at) => ({ waiting, blocking, object: "", seconds: pairs.length - at })),
    ).map(
        ({ session: { id }, level, blocks, isInRing }) =>
            `${"-".repeat(level)}${id}${blocks ? ` ${blocks}` : ""}${isInRing ? " ring" : ""}`,
    );
};

// In the ring, everyone waits, so there is no natural head. The first blocking session named, b,
// takes that place; a is behind it, and c and d are behind a.
test.each([
    ["a chain", "b a, c b, d b, e a", ["a 4", "-b", "--c", "--d", "-e", "runs"]],
    ["all behind one row, each waiting for all before it", "b a, c a, c b, d a, d b, d c", ["a 3", "-b", "-c", "-d", "runs"]],
    ["two heads, the worse first", "b a, d c, e c", ["c 2", "-d", "-e", "a 1", "-b", "runs"]],
    ["a ring with one behind it", "a b, b c, c a, d a", ["b 3 ring", "-a", "--c", "--d", "runs"]],
    ["a holder that isn't listed, and threads of one session", "b system, a a", ["b", "a", "runs"]],
])("%s", (_, waits, rows) => {
    expect(shown(waits)).toEqual(rows);
});

test("a sleeping session with an old transaction comes first and is named; Pelquin's own sessions come after others", () => {
    // Only 7500 s is beyond the 60 s after which a sleeping transaction counts as forgotten; 2 s
    // isn't.
    const sleeping = [
        session("a", "sleeps"),
        { ...session("7", "sleeps"), transactionSeconds: 7500 },
        { ...session("c", "sleeps"), transactionSeconds: 2 },
    ];
    const ours = [
        { ...session("list", "runs"), stays: readsList, isOurs: true },
        { ...session("tab", "sleeps"), isOurs: true },
    ];
    // The places are 1 for "runs", 2 for "7", 3 for "a" and "c", 3.5 for "tab" and 5 for "list".
    // Equal places keep the order given.
    const rows = blockingRows([...ours, ...sleeping, session("runs", "runs")], []);
    expect(rows.map((row) => row.session.id)).toEqual(["runs", "7", "a", "c", "tab", "list"]);
    // "list" is running too but isn't counted.
    expect(whatMatters(rows).more).toBe(
        "1 session is running a statement, the longest for 0 s. Session 7 is sleeping in a transaction that has been open for 2 h 5 min.",
    );
});

test.each([
    // The open transaction blocks the change of the table, and that blocks everyone else.
    ["alter table a add x int", "It may be session 7: its transaction has been open for 5 min 0 s.", "7"],
    // An open transaction doesn't block sessions that only change rows.
    ["update a set x = 1", "", "8"],
])("if the server doesn't say who has a lock, the first row is the likely holder and not a waiting session: %s", (statement, more, top) => {
    // Session 7 has been open for 300 s, longer than the 60 s that 8 has waited, so the statement
    // of 8 decides whether 7 is a suspect. Session 9 has no time and can't be one.
    const rows = blockingRows(
        [{ ...session("8"), statement, seconds: 60 }, { ...session("7", "sleeps"), transactionSeconds: 300 }, session("9", "runs")],
        [],
    );
    expect(whatMatters(rows).more).toBe(`The server doesn't say who holds it.${more && ` ${more}`}`);
    expect(rows[0]!.session.id).toBe(top);
});

test("commits that are waiting for a replica are reported", () => {
    // It counts as running; only `waitsFor` tells of the replica.
    const waiting = { ...session("7", "runs"), seconds: 90, waitsFor: "a replica (SyncRep)" };
    expect(whatMatters(blockingRows([waiting], [])).first).toBe("1 session is waiting for a replica.");
});

test("hundreds of sessions waiting for one row are arranged quickly", () => {
    const ids = Array.from({ length: 400 }, (_, at) => String(at));
    // Each session waits for all before it: 400 × 399 / 2 = 79,800 waits.
    const waits = ids.flatMap((waiting, at) => ids.slice(0, at).map((blocking) => ({ waiting, blocking, object: "" })));
    const [head] = blockingRows(
        ids.map((id) => session(id)),
        waits,
    );
    expect(head).toMatchObject({ session: { id: "0" }, blocks: 399 });
});
