/*
 * Runs the analyzer from raw text or bytes to the finished outcome and compares results exactly:
 * labels, blocking, the wording and order of warnings, and refusal messages. Input expected to
 * pass goes through reportOf, which unwraps the report or throws, while expected refusals go
 * through refusalOf, which makes one string of the outcome. Larger reports come from fixture files
 * and small ones are written inline. Limits and the clock are injected through the options, so
 * that tests can land exactly on a boundary of size, depth, count or time.
 */
import { readFileSync } from "node:fs";
import { describe, expect, test } from "vitest";
import { analyzeDeadlockReport, type AnalyzerOptions } from "./analyzer.ts";
import { deadlockProcessLabel, deadlockProcessStatement } from "./processes.ts";
import type { DeadlockIncident, DeadlockReport } from "./report.ts";
import { analyzeXeDeadlockEvents, deadlockEventsIn } from "./xeEvents.ts";

/**
 * Returns bytes and not a string, so the fixtures also go through the decoding of bytes.
 */
const fixture = (name: string): Uint8Array => readFileSync(new URL(`fixtures/${name}`, import.meta.url));

function reportOf(input: string | Uint8Array, options?: AnalyzerOptions): DeadlockReport {
    const analysis = analyzeDeadlockReport(input, options);
    if (!analysis.ok) {
        // Throwing here makes a test fail with the analyzer's own message instead of a later error
        // about a missing report.
        throw new Error(analysis.error.message);
    }
    return analysis.report;
}

/**
 * Kind and message are joined so that one comparison covers both; "accepted" stands for success.
 */
function refusalOf(input: string | Uint8Array, options?: AnalyzerOptions): string {
    const analysis = analyzeDeadlockReport(input, options);
    return analysis.ok ? "accepted" : `${analysis.error.kind}: ${analysis.error.message}`;
}

/** Who is waiting for whom, as shown in the picture. */
function waits({ processes, resources, graph }: DeadlockIncident): string[] {
    // A process that is referenced but not listed is replaced by an object with nothing but its
    // id, so its label is that id, as with processB below.
    const process = (id: string): string => deadlockProcessLabel(processes.find((one) => one.id === id) ?? { id });
    // A resource that isn't found would print as "undefined" and so fail the comparison.
    return graph.derivedBlocking.map(
        ({ blockedProcessId, blockingProcessId, resourceId, waiterMode, ownerMode }) =>
            `${process(blockedProcessId)} (${waiterMode}) waits for ${process(blockingProcessId)} (${ownerMode}) on ${resources.find(({ id }) => id === resourceId)?.label}`,
    );
}

describe("reports as SQL Server writes them", () => {
    test("two key locks", () => {
        const { wrapper, incidents } = reportOf(fixture("key-locks.xdl"));
        expect([wrapper, incidents.length]).toEqual(["deadlock", 1]);
        const [incident] = incidents;
        // Each session waits for a lock that the other one holds, which closes the cycle.
        expect(waits(incident!)).toEqual([
            "SPID 55 (U) waits for SPID 61 (X) on Shop.dbo.Customers (PK_Customers)",
            "SPID 61 (X) waits for SPID 55 (X) on Shop.dbo.Orders (PK_Orders)",
        ]);
        expect(incident!.warnings).toEqual([]);
        expect(incident!.processes.map(({ isVictim }) => isVictim)).toEqual([true, false]);
        expect(incident!.processes.map(deadlockProcessStatement)).toEqual([
            "UPDATE dbo.Customers SET OpenOrders = OpenOrders - 1 WHERE Id = @customer",
            "DELETE dbo.Orders WHERE Total < 0 AND Id > 3",
        ]);
        expect(incident!.processes[0]).toMatchObject({ waitTimeMs: 3287, logUsed: 308, transactionCount: 2, currentDbName: "Shop" });
        expect(incident!.processes[0]!.executionStack[1]).toMatchObject({
            procName: "Shop.dbo.CancelOrder",
            line: 7,
            stmtStart: 412,
            stmtEnd: 560,
        });
        // Compared as a string, because the value lies above 2^53, where a number can no longer
        // hold every integer exactly.
        expect(incident!.resources[0]!.hobtId).toBe("72057594043236352");
    });

    test("RID and page locks in a list, each incident with its own text", () => {
        const { wrapper, incidents } = reportOf(fixture("rid-and-page-locks.xdl"));
        // The ids count incidents from 0 in document order.
        expect([wrapper, ...incidents.map(({ id }) => id)]).toEqual(["deadlock-list", "incident-0", "incident-1"]);
        expect(incidents[0]!.resources.map(({ kind, partial }) => [kind, partial])).toEqual([
            ["rowlock", false],
            ["rowlock", false],
        ]);
        // Both incidents are flattened into one list. The third line belongs to the second
        // incident, where processB appears under its bare id since the process list lacks it.
        expect(incidents.flatMap(waits)).toEqual([
            "SPID 52 (U) waits for SPID 53 (X) on page 1:256",
            "SPID 53 (U) waits for SPID 52 (X) on Lab.dbo.Heap1",
            "SPID 70 (IX) waits for processB (S) on page 1:88",
        ]);
        expect(incidents[1]!.warnings).toEqual(['Owner/waiter entry references process "processB" which is not in the process list.']);
        // The anchors prove that the slice starts and ends at this incident's own tags, without
        // the first incident or the surrounding list. [^] also matches line breaks.
        expect(incidents[1]!.rawXml).toMatch(/^<deadlock victim="processA">[^]*<\/deadlock>$/);
    });

    test("a parallel exchange: edges, but no blocking worked out", () => {
        const { wrapper, incidents } = reportOf(fixture("parallel-exchange.xml"));
        const { timestamp, processes, resources, graph, warnings, victimProcessIds } = incidents[0]!;
        expect([wrapper, timestamp]).toEqual(["xe-event", "2024-05-06T07:08:09.123Z"]);
        expect(victimProcessIds).toEqual(["process2a0", "process2b0"]);
        expect(processes.map(deadlockProcessLabel)).toEqual(["SPID 64 / ECID 3", "SPID 64 / ECID 1"]);
        expect(resources.map(({ kind, label, partial }) => [kind, label, partial])).toEqual([
            ["exchangeEvent", "e_waitPipeGetRow", true],
            ["exchangeEvent", "e_waitPipeNewRow", true],
            ["threadpool", "scheduler1f0", true],
            ["unknown", "Unknown resource", true],
        ]);
        // The owners and waiters still give five edges, but none of the four resources leads to a
        // blocking pair.
        expect([graph.edges.length, graph.derivedBlocking]).toEqual([5, []]);
        // Messages count resources from 1 while made-up ids count from 0, so the fourth resource
        // is #4 and also SyncPoint-3.
        expect(warnings).toEqual([
            'Resource "scheduler1f0" has no owner-list or waiter-list.',
            'Resource #4 (<SyncPoint>) has no id attribute; using "SyncPoint-3".',
            'Resource "SyncPoint-3" has a <waiter> without a process id; it was skipped.',
            "Unknown resource element <SyncPoint>; shown with partial interpretation.",
        ]);
    });

    test("a cycle of three among several events", () => {
        const { wrapper, incidents } = reportOf(fixture("three-way-cycle.xml"));
        expect(wrapper).toBe("xe-event-list");
        // Each incident carries the time of the event around it, not one time for the document.
        expect(incidents.map(({ timestamp }) => timestamp)).toEqual(["2024-06-01T01:02:03.004Z", "2024-06-01T02:00:00Z"]);
        expect(waits(incidents[0]!)).toEqual([
            "SPID 81 (X) waits for SPID 82 (X) on Bank.dbo.Accounts (PK)",
            "SPID 82 (IX) waits for SPID 83 (S) on Bank.dbo.Ledger",
            "SPID 83 (X) waits for SPID 81 (X) on lockC",
        ]);
        expect(incidents[1]!.rawXml).toBe("<deadlock/>");
        // An empty element is still an incident: each absent part gives one warning, in the order
        // in which the parts are looked at.
        expect(incidents[1]!.warnings).toEqual([
            "No <process-list> element; the incident has no processes.",
            "No <resource-list> element; the incident has no resources.",
            "No victim recorded for this incident.",
        ]);
    });

    test("in UTF-16, with and without a byte-order mark", () => {
        // The id combines a letter outside ASCII with a surrogate pair, so a wrong encoding or
        // byte order would change it.
        const text = '<deadlock victim="ä😀"/>';
        // There is no mark here, so the encoding has to be recognized from the bytes themselves.
        const little = new Uint8Array(Buffer.from(text, "utf16le"));
        // Swapping the two bytes of each code unit makes the text big-endian, which the mark FE FF
        // announces.
        const marked = new Uint8Array([0xfe, 0xff, ...Buffer.from(text, "utf16le").swap16()]);
        for (const [bytes, encoding] of [
            [little, "utf-16le"],
            [marked, "utf-16be"],
        ] as const) {
            const report = reportOf(bytes);
            // The length is that of the input as given, so the two bytes of the mark count as
            // well.
            expect(report).toMatchObject({ encoding, byteLength: bytes.length });
            expect(report.incidents[0]!.victimProcessIds).toEqual(["ä😀"]);
        }
        // In UTF-8 the mark takes three bytes, which are added to those of the text.
        expect(reportOf(`\uFEFF${text}`)).toMatchObject({ encoding: "utf-8-bom", byteLength: 3 + Buffer.byteLength(text) });
    });
});

// A plain object used as a lookup table would find inherited members under these names, or lose
// the entry. The test holds ids and attribute names to structures without that trap, such as Map
// and Set.
test("ids named like members of Object are ids like any other", () => {
    const { processes, resources, graph, warnings } = reportOf(`<deadlock victim="__proto__"><process-list>
        <process id="__proto__" __proto__="x"/><process id="constructor"/></process-list><resource-list><keylock id="toString">
        <owner-list><owner id="__proto__"/></owner-list><waiter-list><waiter id="constructor"/></waiter-list></keylock></resource-list></deadlock>`)
        .incidents[0]!;
    // Assigning a string to __proto__ of a plain object is silently ignored, so the value "x"
    // would be lost there. The second process must show undefined, not something inherited.
    expect(processes.map(({ id, isVictim, attributes }) => [id, isVictim, attributes.get("__proto__")])).toEqual([
        ["__proto__", true, "x"],
        ["constructor", false, undefined],
    ]);
    expect(resources[0]!.label).toBe("toString");
    expect(graph.derivedBlocking).toMatchObject([{ blockedProcessId: "constructor", blockingProcessId: "__proto__" }]);
    expect(warnings).toEqual([]);
});

test("unusual parts of an incident become warnings, in a fixed order", () => {
    const { processes, warnings, victimProcessIds, rawXml } =
        reportOf(`<DEADLOCK victim=" p "><victim-list><victimProcess id="p"/><victimProcess id="q"/></victim-list>
        <process-list><process spid="0x10" ecid="+1" logused="9007199254740992" priority=" -5 "/><other/><process id="a"/><process id="a"/></process-list>
        <resource-list><pagelock pageid="7"><owner-list><owner/></owner-list></pagelock></resource-list><deadlock/></DEADLOCK>`)
            .incidents[0]!;
    // The attribute " p " is trimmed before duplicates are dropped, so it and the listed "p" give
    // one victim, ahead of "q".
    expect(victimProcessIds).toEqual(["p", "q"]);
    // Only an optional minus and decimal digits count as an integer, so "0x10" and "+1" are
    // dropped although Number() would accept both. 9007199254740992 is 2^53, one above the largest
    // safe integer. Blanks around -5 are trimmed.
    expect(processes[0]).toMatchObject({ id: "process-missing-id-0", spid: undefined, ecid: undefined, logUsed: undefined, priority: -5 });
    // The order is that of the work: processes, resources, victims, and last the graph, which
    // reports the duplicate id. Both processes named "a" therefore stay in the list.
    expect(warnings).toEqual([
        'Process #1 has no id attribute; using "process-missing-id-0".',
        'Resource #1 (<pagelock>) has no id attribute; using "pagelock-0".',
        'Resource "pagelock-0" has a <owner> without a process id; it was skipped.',
        'Victim "p" is not in the process list.',
        'Victim "q" is not in the process list.',
        'Duplicate process id "a"; only the first is drawn.',
    ]);
    // The inner deadlock element stays inside the outer slice and doesn't become an incident. Tags
    // match in any case, while the raw text keeps its capitals.
    expect(rawXml).toMatch(/^<DEADLOCK [^]*<deadlock\/><\/DEADLOCK>$/);
});

/**
 * The deadlock element itself is the deepest level: nested(5) puts four <a> elements around it.
 */
const nested = (levels: number): string => `${"<a>".repeat(levels - 1)}<deadlock/>${"</a>".repeat(levels - 1)}`;
/**
 * list(4) has five elements with its root, still below the maxNodes of 8 used below, so that only
 * the incident limit can refuse it.
 */
const list = (incidents: number): string => `<deadlock-list>${"<deadlock/>".repeat(incidents)}</deadlock-list>`;
/** The clock is read at the start, after the XML, and after the incidents. */
const clock =
    (...times: number[]) =>
    (): number =>
        times.shift()!;

describe("refusals", () => {
    // Small limits let short inputs sit exactly on a boundary or one step beyond it. The time
    // limit isn't given and keeps its default.
    const limits = { maxBytes: 200, maxDepth: 5, maxNodes: 8, maxIncidents: 3 };

    // Sizes are counted in bytes: <deadlock/> has 11, so 189 blanks make exactly 200, and 70 euro
    // signs of three bytes plus 16 other characters make 226 bytes from only 86 characters.
    // Elements count with the root, so seven <b/> in a deadlock are the allowed eight. In the row
    // that breaks two limits, the deadlock is both the ninth element and at level 6, and the depth
    // is what gets reported.
    test.each([
        ["200 bytes", `<deadlock/>${" ".repeat(189)}`, "accepted"],
        [
            "201 bytes",
            `<deadlock/>${" ".repeat(190)}`,
            "too_large: The report's size of 201 exceeds the limit of 200 bytes; split it before importing.",
        ],
        [
            "few characters of many bytes",
            `<deadlock a="${"€".repeat(70)}"/>`,
            "too_large: The report's size of 226 exceeds the limit of 200 bytes; split it before importing.",
        ],
        ["bytes", new Uint8Array(201), "too_large: The report's size of 201 exceeds the limit of 200 bytes; split it before importing."],
        ["nothing but a mark and blanks", "\uFEFF \n\t", "empty: The report is empty."],
        ["no bytes", new Uint8Array(), "empty: The report is empty."],
        ["the deepest nesting", nested(5), "accepted"],
        ["one level more", nested(6), "too_deep: XML nesting exceeds 5 levels."],
        ["too many elements, the last one too deep", `<a>${"<b/>".repeat(3)}${nested(5)}</a>`, "too_deep: XML nesting exceeds 5 levels."],
        ["the most elements", `<deadlock>${"x<b/>".repeat(7)}</deadlock>`, "accepted"],
        ["one element more", `<deadlock>${"x<b/>".repeat(8)}</deadlock>`, "too_many_nodes: XML contains more than 8 elements."],
        ["the most incidents", list(3), "accepted"],
        ["one incident more", list(4), "too_many_incidents: The document lists more than 3 deadlock incidents; split it before importing."],
        [
            "another document",
            "<plan/>",
            "no_deadlock: No <deadlock> element found. Expected a SQL Server deadlock report (.xdl), a <deadlock-list>, or an Extended Events xml_deadlock_report event.",
        ],
    ])("%s", (_case, input, expected) => {
        expect(refusalOf(input, { limits })).toBe(expected);
    });

    // &constructor; must be as undefined as &nbsp;, which a lookup in a plain object would get
    // wrong. XML 1.1 itself permits the reference &#1;, but it is refused here all the same.
    test.each([
        ["an open element", "<deadlock>\n<b></deadlock>"],
        ["a second root", "<deadlock/><deadlock/>"],
        ["text behind the root", "<deadlock/>x"],
        ["an undefined entity", "<deadlock>&nbsp;</deadlock>"],
        ["an entity named like a member of Object", "<deadlock>&constructor;</deadlock>"],
        ["a control character", "<deadlock>\u0001</deadlock>"],
        ["a control character by reference, in XML 1.1", '<?xml version="1.1"?><deadlock a="&#1;"/>'],
        ["an attribute given twice", '<deadlock victim="a" victim="b"/>'],
    ])("%s is invalid XML", (_case, text) => {
        // None of the inputs has more than two lines, hence [12]. The final \S demands that a
        // reason follows the position.
        expect(refusalOf(text)).toMatch(/^invalid_xml: Invalid XML at line [12], column \d+: \S/);
    });

    test("limits not given keep their defaults", () => {
        // The 65 nested elements just meet maxNodes, so only the depth can refuse them. An
        // explicit undefined for maxDepth must not switch off the default of 64.
        expect(refusalOf(nested(65), { limits: { maxNodes: 65, maxDepth: undefined } })).toBe("too_deep: XML nesting exceeds 64 levels.");
    });

    test("a text that isn't XML is refused with a clear message", () => {
        expect(refusalOf("SELECT 1")).toMatch(/^not_xml: /);
        // In UTF-8, 0xE4 begins a sequence of three bytes, but the ">" after it can't continue
        // one, so decoding has to fail.
        expect(refusalOf(new Uint8Array([0x3c, 0x61, 0xe4, 0x3e]))).toMatch(/^not_text: The file is not valid UTF-8 text\./);
    });

    test("an exceeded time limit, while reading or building", () => {
        const budget = { maxProcessingMs: 100 };
        const timeout = "timeout: Parsing exceeded the 100 ms budget.";
        // 105 - 5 is exactly 100 ms, and only more than the budget counts as exceeded.
        expect(refusalOf("<deadlock/>", { limits: budget, now: clock(5, 105, 105) })).toBe("accepted");
        // At 101 ms after the XML the analysis stops before it looks for incidents, so two
        // readings are enough.
        expect(refusalOf("<deadlock/>", { limits: budget, now: clock(5, 106) })).toBe(timeout);
        // Here the XML is finished in time, and the reading after the incidents is 1 ms over.
        expect(refusalOf("<deadlock/>", { limits: budget, now: clock(5, 105, 106) })).toBe(timeout);
    });
});

test("a list of events: a bad one doesn't hide the others", () => {
    // The first event holds two deadlocks but yields one incident, since an event stands for a
    // single deadlock here.
    const { report, failedEvents } = analyzeXeDeadlockEvents([
        { key: "k1", xml: "<event><deadlock victim='ä'/><deadlock/></event>", timestampUtc: "t1" },
        { key: "k2", xml: "<event/>", timestampUtc: "t2" },
        { key: "k3", xml: '<event timestamp="own"><deadlock/></event>', timestampUtc: "t3" },
    ]);
    // The sum includes the 8 bytes of the failed event, and the "ä" in the first one counts as two
    // bytes.
    expect(report).toMatchObject({ wrapper: "xe-event-list", encoding: "utf-8", byteLength: 49 + 8 + 42 });
    // Indexes run without gaps over the incidents that were read, so k3 gets 1 although it is the
    // third event. Its own timestamp wins over the one passed along with it.
    expect(report.incidents.map(({ index, id, timestamp }) => [index, id, timestamp])).toEqual([
        [0, "k1", "t1"],
        [1, "k3", "own"],
    ]);
    expect(failedEvents).toEqual([{ key: "k2", timestampUtc: "t2", error: expect.stringMatching(/^No <deadlock> element found\./) }]);

    // The second event is never closed, which makes the document as a whole invalid XML.
    const document =
        '<events>\n<event name="e" timestamp="t1"><deadlock/></event>\n<event timestamp="t2"><deadlock>\n<event/><event><deadlock/></event></events>';
    expect(refusalOf(document)).toMatch(/^invalid_xml/);
    // Cut into single events first, the same text loses only the broken one. The last event has no
    // timestamp, hence the undefined.
    const found = analyzeXeDeadlockEvents(deadlockEventsIn(document));
    expect(found.report.incidents.map(({ timestamp }) => timestamp)).toEqual(["t1", undefined]);
    expect(found.failedEvents.map(({ timestampUtc }) => timestampUtc)).toEqual(["t2"]);
});
