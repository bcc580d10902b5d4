import type { IncidentGroup } from "../../deadlock/incidentList.ts";
import type { DeadlockPicture } from "../../deadlock/picture.ts";

/** Requests to the worker: first to analyze a report (a file, or the text saved with the tab), then to draw its incidents. */
export type AnalyzerRequest = { report: string | File } | { incident: number };

export type AnalyzerReply =
    /** The time limit starts here. */
    | { started: true }
    | { refusal: string }
    /** `text` is the text to save with the tab. `failures` explain which deadlocks of a list couldn't be read. */
    | { incidentCount: number; groups: IncidentGroup[]; text?: string; failures: string[] }
    | { picture: DeadlockPicture };
