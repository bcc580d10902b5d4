import type { Channels } from "../../desktop/requests.ts";
import type { AgentCall } from "./mssql/agentCalls.ts";
import type { JobOffers } from "./types/agentPropertyTypes.ts";
import type { Alert } from "./types/alertTypes.ts";
import type { JobHistory } from "./types/historyTypes.ts";
import type { JobDefinition, JobList } from "./types/jobTypes.ts";
import type { Operator } from "./types/operatorTypes.ts";
import type { Proxy } from "./types/proxyTypes.ts";

export interface JobSchedulerRequests {
    /** `isAnew` asks over a new session, which has the rights that were granted since. */
    list: (connection: string, isAnew: boolean) => JobList;
    /** Settles when the server gives a sign of life in the session that reads the jobs; without one, at once. */
    ping: (connection: string) => void;
    history: (connection: string, job: string) => JobHistory;
    /** Settles when the Agent has taken it; the job runs on. It begins with its first step unless another is named. */
    start: (connection: string, job: string, step?: string) => void;
    stop: (connection: string, job: string) => void;
}

export const JOB_SCHEDULER_CHANNELS = {
    list: "jobScheduler:list",
    ping: "jobScheduler:ping",
    history: "jobScheduler:history",
    start: "jobScheduler:start",
    stop: "jobScheduler:stop",
} as const satisfies Channels<JobSchedulerRequests>;

export interface SavedJob {
    id: string;
    job: JobDefinition;
}

export type JobSave =
    | ({ is: "saved" } & SavedJob)
    /** It is saved, but can't be shown as it is now. */
    | { is: "unread"; why: string; id?: string }
    /** Somebody else has changed it since it was read, so nothing was saved. */
    | { is: "changed"; job: JobDefinition | undefined };

export interface JobCrudRequests {
    read: (connection: string, job: string) => JobDefinition;
    offers: (connection: string) => JobOffers;
    /** Makes a job, or changes the one that was read; all or nothing. */
    save: (connection: string, known: SavedJob | undefined, calls: AgentCall[]) => JobSave;
    /** Calls that need no job to have been read, such as to switch one on. */
    change: (connection: string, calls: AgentCall[]) => void;
}

export const JOB_CRUD_CHANNELS = {
    read: "jobScheduler:read",
    offers: "jobScheduler:offers",
    save: "jobScheduler:save",
    change: "jobScheduler:change",
} as const satisfies Channels<JobCrudRequests>;

export interface AlertRequests {
    alerts: (connection: string) => Alert[];
    operators: (connection: string) => Operator[];
}

export const ALERT_CHANNELS = {
    alerts: "jobScheduler:alerts",
    operators: "jobScheduler:operators",
} as const satisfies Channels<AlertRequests>;

export interface ProxyRequests {
    proxies: (connection: string) => Proxy[];
}

export const PROXY_CHANNELS = { proxies: "jobScheduler:proxies" } as const satisfies Channels<ProxyRequests>;
