import { analyzeDeadlockReport } from "../../deadlock/analyzer.ts";
import { DEFAULT_DEADLOCK_LIMITS } from "../../deadlock/limits.ts";
import { refused, type Outcome } from "../../deadlock/outcome.ts";
import { groupIncidents } from "../../deadlock/incidentList.ts";
import { drawIncident } from "../../deadlock/picture.ts";
import type { DeadlockIncident } from "../../deadlock/report.ts";
import { decodeReportBytes, reportTooLargeError } from "../../deadlock/reportInput.ts";
import { analyzeXeDeadlockEvents, deadlockEventsIn } from "../../deadlock/xeEvents.ts";
import type { AnalyzerReply, AnalyzerRequest } from "./messages.ts";

/** In characters. Saving a longer text would block the window, so its file has to be opened again after a restart. */
const longestSaved = 4_000_000;

let incidents: DeadlockIncident[] = [];

const reply = (message: AnalyzerReply): void => self.postMessage(message);

async function readFile(file: File): Promise<Outcome<{ text: string }>> {
    const { maxBytes } = DEFAULT_DEADLOCK_LIMITS;
    // Checked before reading, since the file may be larger than the memory.
    if (file.size > maxBytes) {
        return refused(reportTooLargeError(file.size, maxBytes));
    }
    try {
        const decoded = decodeReportBytes(new Uint8Array(await file.arrayBuffer()));
        return decoded.ok ? { ok: true, text: decoded.input.text } : decoded;
    } catch (error) {
        return refused({ kind: "unreadable", message: `The file could not be read: ${(error as Error).message}` });
    }
}

/** If a list of events is refused as a whole, each event is read separately. */
function analyzeText(text: string): Outcome<{ found: DeadlockIncident[]; failures: string[] }> {
    const analysis = analyzeDeadlockReport(text);
    if (analysis.ok) {
        return { ok: true, found: analysis.report.incidents, failures: [] };
    }
    const { report, failedEvents } = analyzeXeDeadlockEvents(deadlockEventsIn(text));
    return report.incidents.length > 0 ? { ok: true, found: report.incidents, failures: failedEvents.map(({ error }) => error) } : analysis;
}

async function analyze(report: string | File): Promise<void> {
    const read: Outcome<{ text: string }> = typeof report === "string" ? { ok: true, text: report } : await readFile(report);
    reply({ started: true });
    const analysis = read.ok ? analyzeText(read.text) : read;
    if (read.ok && analysis.ok) {
        incidents = analysis.found;
        const isToBeSaved = typeof report !== "string" && read.text.length <= longestSaved;
        reply({
            incidentCount: incidents.length,
            groups: groupIncidents(incidents),
            text: isToBeSaved ? read.text : undefined,
            failures: analysis.failures,
        });
    } else if (!analysis.ok) {
        reply({ refusal: analysis.error.message });
    }
}

self.addEventListener("message", ({ data }: MessageEvent<AnalyzerRequest>) => {
    if ("report" in data) {
        analyze(data.report).catch((error: unknown) => {
            // Thrown outside the promise, the error reaches the window as a crash of the worker.
            setTimeout(() => {
                throw error;
            });
        });
    } else {
        reply({ picture: drawIncident(incidents[data.incident]!) });
    }
});
