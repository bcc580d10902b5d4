import type { Alert } from "./alertTypes.ts";
import type { Operator } from "./operatorTypes.ts";
import type { Proxy } from "./proxyTypes.ts";
import type { Schedule } from "./scheduleTypes.ts";

/** What an Agent has besides jobs, by the part of the page that shows it. */
export interface AgentThings {
    alerts: Alert;
    operators: Operator;
    proxies: Proxy;
}

/** The choices for a job's fields. A list that the login may not see is empty. */
export interface JobOffers {
    operators: string[];
    categories: string[];
    proxies: Pick<Proxy, "id" | "name" | "subsystems">[];
    schedules: Schedule[];
}
