/*
 * Builds a list of three incidents from one fixture by replacing text, and checks which of them
 * are grouped.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { analyzeDeadlockReport } from "./analyzer.ts";
import { groupIncidents } from "./incidentList.ts";

test("similar incidents are grouped, whichever sessions took part", () => {
    const one = readFileSync(new URL("fixtures/key-locks.xdl", import.meta.url), "utf8").replace(/^<\?xml.*?\?>/, "");
    const [found] = [/<deadlock[\s\S]*<\/deadlock>/.exec(one)![0]];
    // Only the session number differs, so this one must join the group of the original.
    const later = found.replaceAll('spid="55"', 'spid="99"');
    // Another locked object makes another kind of incident.
    const elsewhere = found.replaceAll("Shop.dbo.Customers", "Shop.dbo.Payment");
    const analysis = analyzeDeadlockReport(`<deadlock-list>${found}${elsewhere}${later}</deadlock-list>`);
    const groups = groupIncidents(analysis.ok ? analysis.report.incidents : []);
    // Incident 2 joins 0 across the different one between them, and groups keep the order of their
    // first incident.
    expect(groups.map(({ incidents }) => incidents.map(({ index }) => index))).toEqual([[0, 2], [1]]);
    expect(groups[0]).toMatchObject({
        objects: ["Shop.dbo.Customers", "Shop.dbo.Orders"],
        victims: "SPID 55",
        procedure: "Shop.dbo.CancelOrder",
    });
});
