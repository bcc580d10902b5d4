import type { IncidentGroup } from "../../deadlock/incidentList.ts";
import type { DeadlockPicture } from "../../deadlock/picture.ts";

/** What the window asks the worker: to analyze a report, given as a file or as the text that is saved with the tab, then to draw its incidents. */
export type AnalyzerRequest = { report: string | File } | { incident: number };

export type AnalyzerReply =
    /** The time budget runs from here. */
    | { started: true }
    | { refusal: string }
    /** `text` is what is to be saved, `failures` say why deadlocks of a list couldn't be read. */
    | { incidentCount: number; groups: IncidentGroup[]; text?: string; failures: string[] }
    | { picture: DeadlockPicture };
