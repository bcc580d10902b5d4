import type { JobNotifications } from "./notificationTypes.ts";
import type { Schedule } from "./scheduleTypes.ts";

/** One line of the list of jobs. Moments are the server's own, written "2027-01-01T13:05:00". */
export interface ListedJob {
    id: string;
    name: string;
    enabled: boolean;
    /** How the last run ended (`OUTCOME`); missing for a job that never ran. */
    outcome?: number;
    lastRun?: string;
    /** In seconds; missing where the login may not see it. */
    took?: number;
    nextRun?: string;
    /** The run under way. */
    running?: {
        since?: string;
        /** The last step that has ended, or the one at work: what the server tells differs by right. */
        lastStep?: number;
        step?: number;
    };
    stepCount?: number;
    /** Missing where the login may not see all of them at once. */
    schedules?: Schedule[];
}

export interface JobList {
    /** The server's time, written like all others, and how far it is from UTC: "+01:00". */
    now: string;
    offset: string;
    /** Missing where the login may not know. */
    isAgentRunning?: boolean;
    jobs: ListedJob[];
    /** The login may see no jobs at all; an administrator lets it by these statements. */
    grant?: string;
}

export interface JobStep {
    /** The step's number on the server, or a name of our own for one that isn't there yet. */
    key: string;
    name: string;
    subsystem: string;
    command: string;
    database: string;
    databaseUser: string;
    /** What follows (`THEN`), and the key of the step to go to. */
    onSuccess: number;
    onSuccessStep: string;
    onFailure: number;
    onFailureStep: string;
    retries: number;
    /** In minutes. */
    retryInterval: number;
    successCode: number;
    outputFile: string;
    flags: number;
    /** 0 for the Agent's own account. */
    proxy: number;
}

/** A job as it can be edited. */
export interface JobDefinition extends JobNotifications {
    name: string;
    enabled: boolean;
    description: string;
    category: string;
    owner: string;
    /** The key of the step that it begins with. */
    startStep: string;
    /** After which runs it deletes itself (`AFTER`). */
    deleteLevel: number;
    steps: JobStep[];
    schedules: Schedule[];
}
