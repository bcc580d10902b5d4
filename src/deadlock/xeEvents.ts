import { analyzeDeadlockReport } from "./analyzer.ts";
import type { DeadlockIncident, DeadlockReport } from "./report.ts";
import { textByteLength } from "./reportInput.ts";

export interface XeDeadlockEvent {
    key: string;
    xml: string;
    timestampUtc?: string;
}

export interface FailedXeEvent {
    key: string;
    timestampUtc?: string;
    error: string;
}

/** The events in a document that is a list of events. Those that aren't about deadlocks are left out. */
export function deadlockEventsIn(text: string): XeDeadlockEvent[] {
    const events = /^\s*<events\b/.test(text)
        ? text
              .replace(/<\/events>\s*$/, "")
              .split(/(?=<event\b)/)
              .slice(1)
        : [];
    return events
        .filter((xml) => xml.includes("<deadlock"))
        .map((xml, at) => ({ key: `event-${at}`, xml, timestampUtc: /^<event\b[^>]*?\btimestamp="([^"]*)"/.exec(xml)?.[1] }));
}

/** Analyses each event separately, so that an invalid one doesn't hide the others. */
export function analyzeXeDeadlockEvents(events: readonly XeDeadlockEvent[]): { report: DeadlockReport; failedEvents: FailedXeEvent[] } {
    const incidents: DeadlockIncident[] = [];
    const failedEvents: FailedXeEvent[] = [];
    let byteLength = 0;
    for (const { key, xml, timestampUtc } of events) {
        byteLength += textByteLength(xml);
        const analysis = analyzeDeadlockReport(xml);
        if (!analysis.ok) {
            failedEvents.push({ key, timestampUtc, error: analysis.error.message });
            continue;
        }
        // An event reports a single deadlock.
        const [incident] = analysis.report.incidents;
        if (incident) {
            incidents.push({ ...incident, index: incidents.length, id: key, timestamp: incident.timestamp ?? timestampUtc });
        }
    }
    return { report: { wrapper: "xe-event-list", encoding: "utf-8", byteLength, incidents }, failedEvents };
}
