import type { JobNotifications } from "./notificationTypes.ts";
import type { Schedule } from "./scheduleTypes.ts";

/** A row in the list of jobs. Times are the server's own, written as "2027-01-01T13:05:00". */
export interface ListedJob {
    id: string;
    name: string;
    enabled: boolean;
    /** The result of the last run (`OUTCOME`); missing for a job that has never run. */
    outcome?: number;
    lastRun?: string;
    /** In seconds; missing if the login may not see it. */
    took?: number;
    nextRun?: string;
    /** The current run. */
    running?: {
        since?: string;
        /** The last step that has ended, or the one that is running: what the server shows depends on the login's rights. */
        lastStep?: number;
        step?: number;
    };
    stepCount?: number;
    /** Missing if the login may not read all schedules at once. */
    schedules?: Schedule[];
}

export interface JobList {
    /** The server's time, in the same format as all others, and its difference from UTC: "+01:00". */
    now: string;
    offset: string;
    /** Missing if the login may not see it. */
    isAgentRunning?: boolean;
    jobs: ListedJob[];
    /** Statements with which an administrator can give the login access. Only present if it may not see any jobs. */
    grant?: string;
}

export interface JobStep {
    /** The step's number on the server, or a name of our own for a new step. */
    key: string;
    name: string;
    subsystem: string;
    command: string;
    database: string;
    databaseUser: string;
    /** What happens next (`THEN`), and the key of the step to go to. */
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

/** A job with everything that can be edited. */
export interface JobDefinition extends JobNotifications {
    name: string;
    enabled: boolean;
    description: string;
    category: string;
    owner: string;
    /** The key of the first step to run. */
    startStep: string;
    /** After which runs the job is deleted (`AFTER`). */
    deleteLevel: number;
    steps: JobStep[];
    schedules: Schedule[];
}
