import type { Channels } from "../../desktop/requests.ts";
import type { AgentCall } from "./mssql/agentCalls.ts";
import type { JobOffers } from "./types/agentPropertyTypes.ts";
import type { Alert } from "./types/alertTypes.ts";
import type { JobHistory } from "./types/historyTypes.ts";
import type { JobDefinition, JobList } from "./types/jobTypes.ts";
import type { Operator } from "./types/operatorTypes.ts";
import type { Proxy } from "./types/proxyTypes.ts";

export interface JobSchedulerRequests {
    /** `isAnew` reads the list in a new session, which has the rights granted in the meantime. */
    list: (connection: string, isAnew: boolean) => JobList;
    /** Settles when the server responds in the session that reads the jobs, or immediately if there is no such session. */
    ping: (connection: string) => void;
    history: (connection: string, job: string) => JobHistory;
    /**
     * Settles when the Agent has accepted the request, while the job continues to run. It begins with its first step unless another is
     * named.
     */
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
    /** The job was saved, but couldn't be read again. */
    | { is: "unread"; why: string; id?: string }
    /** Someone else has changed the job since it was read, so nothing was saved. */
    | { is: "changed"; job: JobDefinition | undefined };

export interface JobCrudRequests {
    read: (connection: string, job: string) => JobDefinition;
    offers: (connection: string) => JobOffers;
    /** Creates a job, or changes the one that was read. Either all calls take effect or none. */
    save: (connection: string, known: SavedJob | undefined, calls: AgentCall[]) => JobSave;
    /** Makes calls for which no job has to be read first, such as enabling one. */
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
