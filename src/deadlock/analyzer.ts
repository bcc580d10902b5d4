/*
 * Takes a deadlock report from raw input to a finished report, or to the first refusal on the way.
 * analyzeDeadlockReport completes the limits and has the input checked or decoded;
 * analyzeDeadlockText then parses the XML, finds the incidents in the tree, cuts out their raw
 * text and builds each one. Expected failures travel as returned outcomes, so each step checks the
 * one before.
 */
import { buildDeadlockIncident } from "./incident.ts";
import { findDeadlockIncidents, sliceIncidentXml } from "./incidentSearch.ts";
import { DEFAULT_DEADLOCK_LIMITS, overBudgetError, type DeadlockLimits } from "./limits.ts";
import { refused, type Outcome, type OutcomeError } from "./outcome.ts";
import type { DeadlockReport } from "./report.ts";
import { checkReportText, decodeReportBytes, type ReportInput } from "./reportInput.ts";
import { parseReportXml } from "./xmlTree.ts";

export interface AnalyzerOptions {
    /** Missing limits have their defaults. */
    limits?: Partial<DeadlockLimits>;
    /** In milliseconds. */
    now?: () => number;
}

/** Gives a clearer message than the XML parser for texts that obviously aren't XML. */
export function preCheckReportText(text: string): OutcomeError | undefined {
    if (text.trimStart().startsWith("<")) {
        return undefined;
    }
    return {
        kind: "not_xml",
        message:
            "The text isn't XML: it doesn't begin with \"<\". Open a .xdl file or an Extended Events XML file, or paste the complete report.",
    };
}

export function analyzeDeadlockText(input: ReportInput, limits: DeadlockLimits, now: () => number): Outcome<{ report: DeadlockReport }> {
    // The clock starts after the input has been checked or decoded, so that work isn't part of the
    // budget.
    const start = now();
    const overBudget = (): boolean => now() - start > limits.maxProcessingMs;

    const objection = preCheckReportText(input.text);
    if (objection) {
        return refused(objection);
    }
    const xml = parseReportXml(input.text, limits);
    if (!xml.ok) {
        return xml;
    }
    if (overBudget()) {
        return refused(overBudgetError(limits.maxProcessingMs));
    }
    const found = findDeadlockIncidents(xml.root, limits);
    if (!found.ok) {
        return found;
    }
    // Slices and incidents are paired by position. If the scan of the raw text finds a different
    // number of elements, there are no slices and the incidents go without rawXml.
    const slices = sliceIncidentXml(input.text, found.incidents.length);
    const incidents = found.incidents.map((incident, index) => buildDeadlockIncident(incident, index, slices?.[index], overBudget));
    // Building an incident can't refuse, so time lost in it turns into a refusal only here, and
    // the incidents are dropped.
    if (overBudget()) {
        return refused(overBudgetError(limits.maxProcessingMs));
    }
    return { ok: true, report: { wrapper: found.wrapper, encoding: input.encoding, byteLength: input.byteLength, incidents } };
}

/** Analyses a report given as text or as the bytes of a file. Stores nothing between calls and never throws. */
export function analyzeDeadlockReport(input: string | Uint8Array, options: AnalyzerOptions = {}): Outcome<{ report: DeadlockReport }> {
    // A limit that is explicitly undefined would otherwise replace the default.
    const given = Object.entries(options.limits ?? {}).filter(([, limit]) => limit !== undefined);
    const limits: DeadlockLimits = { ...DEFAULT_DEADLOCK_LIMITS, ...Object.fromEntries(given) };
    // performance.now() is monotonic, so a change of the system time can't distort the
    // measurement.
    const now = options.now ?? (() => performance.now());
    const accepted = typeof input === "string" ? checkReportText(input, limits) : decodeReportBytes(input, limits);
    return accepted.ok ? analyzeDeadlockText(accepted.input, limits, now) : accepted;
}
