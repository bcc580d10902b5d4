// The latest data from each Agent. A list is only read while it is visible, and never twice at the same time.
import { useEffect } from "react";
import { create } from "zustand";
import {
    ALERT_CHANNELS,
    JOB_CRUD_CHANNELS,
    JOB_SCHEDULER_CHANNELS,
    PROXY_CHANNELS,
    type AlertRequests,
    type JobCrudRequests,
    type JobSchedulerRequests,
    type ProxyRequests,
} from "../../backend/job-scheduler/requests.ts";
import type { AgentThings } from "../../backend/job-scheduler/types/agentPropertyTypes.ts";
import type { JobHistory } from "../../backend/job-scheduler/types/historyTypes.ts";
import type { JobList, ListedJob } from "../../backend/job-scheduler/types/jobTypes.ts";
import { placeOf, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import { backend } from "../backend/index.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { choicePause } from "../pieces/rowByKey.ts";
import { isTryDue, outageAfter, type Outage } from "../backend/outages.ts";

export const agentRequests = {
    ...backend.client<JobSchedulerRequests>(JOB_SCHEDULER_CHANNELS),
    ...backend.client<JobCrudRequests>(JOB_CRUD_CHANNELS),
    ...backend.client<AlertRequests>(ALERT_CHANNELS),
    ...backend.client<ProxyRequests>(PROXY_CHANNELS),
};

/** Identifies the server of a connection. All its databases have the same Agent. */
export const agentPlace = (connection: SavedConnection): string => placeOf({ ...connection, database: undefined });

interface Reading<Answer> {
    /** Stays when a later reading fails. */
    answer?: Answer;
    failure?: string;
    /** Since the first failed reading in a row. */
    outage?: Outage;
    isReading: boolean;
    /** When the last reading ended, in milliseconds since 1970. */
    at: number;
}

const unread: Reading<never> = { isReading: false, at: 0 };

/**
 * The keys include where the connection leads: after it has been edited, that may be another server, where the same name is a different
 * job.
 */
interface Told {
    lists: ReadonlyMap<string, Reading<JobList>>;
    /** By connection and job. */
    histories: ReadonlyMap<string, Reading<JobHistory>>;
    /** By connection and part: alerts, operators or proxies. */
    things: ReadonlyMap<string, Reading<AgentThings[ThingPart][]>>;
}

export type ThingPart = keyof AgentThings;

const useTold = create<Told>(() => ({ lists: new Map(), histories: new Map(), things: new Map() }));

/** The pause (ms) between two readings. */
export const pace = 10_000;
/** How often (ms) to check whether a reading is due. */
const beat = 500;

const mostKept = 20;

/** The latest requests for what was being read already. That answer may be out of date by then. */
const askedMeanwhile = new Map<string, () => Promise<void>>();

async function read<Part extends keyof Told>(
    part: Part,
    key: string,
    ask: () => Promise<Told[Part] extends ReadonlyMap<string, Reading<infer Answer>> ? Answer : never>,
): Promise<void> {
    const put = (reading: Reading<unknown>): void =>
        useTold.setState((told) => {
            const kept = [...(told[part] as ReadonlyMap<string, Reading<unknown>>)].filter(([other]) => other !== key);
            // Histories are long, so only those of the last selected jobs are kept.
            return { [part]: new Map([...kept.slice(-mostKept), [key, reading]]) };
        });
    const { answer, failure, outage, isReading, at } = useTold.getState()[part].get(key) ?? unread;
    if (isReading) {
        askedMeanwhile.set(`${part} ${key}`, () => read(part, key, ask));
        return;
    }
    put({ answer, failure, outage, isReading: true, at });
    try {
        put({ answer: await ask(), isReading: false, at: Date.now() });
    } catch (error) {
        put({ answer, failure: (error as Error).message, outage: outageAfter(error, outage), isReading: false, at: Date.now() });
    }
    const again = askedMeanwhile.get(`${part} ${key}`);
    askedMeanwhile.delete(`${part} ${key}`);
    await again?.();
}

const keyOf = (connection: string, part = ""): string => JSON.stringify([connectionOf(connection) ?? connection, part]);

const listOf = (connection: string): Reading<JobList> => useTold.getState().lists.get(keyOf(connection)) ?? unread;

export const useJobList = (connection: string): Reading<JobList> => useTold(({ lists }) => lists.get(keyOf(connection)) ?? unread);
export const jobListOf = (connection: string): JobList | undefined => listOf(connection).answer;

/**
 * `isAsked` is true if the user requested it. A missing right may have been granted in the meantime, which only takes effect in a new
 * session.
 */
export function readJobs(connection: string, isAsked: boolean): Promise<void> {
    const { answer, failure } = listOf(connection);
    return read("lists", keyOf(connection), () =>
        agentRequests.list(connection, isAsked && (failure !== undefined || answer?.grant !== undefined)),
    );
}

/** Refreshes the list regularly while the component is shown. */
export function useJobsRead(connection: string | undefined): void {
    useEffect(() => {
        if (connection === undefined) {
            return undefined;
        }
        const look = (): void => {
            const { outage, isReading, at } = listOf(connection);
            if (!isReading && (outage ? isTryDue(outage) : Date.now() - at >= pace) && document.visibilityState === "visible") {
                void readJobs(connection, false);
            }
        };
        look();
        const timer = setInterval(look, beat);
        return () => clearInterval(timer);
    }, [connection]);
}

/** The state of each job when its history was last read. */
const readFor = new Map<string, string>();

/** The history of a job, which is read again whenever the list shows that the job has run. */
export function useHistory(connection: string, job: ListedJob | undefined): Reading<JobHistory> {
    const id = job?.id ?? "";
    const happened = `${job?.lastRun} ${job?.outcome} ${job?.running?.since} ${job?.running?.lastStep} ${job?.running?.step}`;
    const key = keyOf(connection, id);
    const reading = useTold(({ histories }) => histories.get(key) ?? unread);
    // After a failure, the history is read again with each new list.
    const list = useTold(({ lists }) => (reading.failure === undefined ? undefined : lists.get(keyOf(connection))?.answer));
    useEffect(() => {
        const timer = setTimeout(() => {
            // The page and its panel often show the same job.
            if (id !== "" && !(readFor.get(key) === happened && useTold.getState().histories.get(key)?.isReading)) {
                readFor.set(key, happened);
                void read("histories", key, () => agentRequests.history(connection, id));
            }
        }, choicePause);
        return () => clearTimeout(timer);
    }, [connection, id, key, happened, list]);
    return reading;
}

export const readThings = (connection: string, part: ThingPart): Promise<void> =>
    read("things", keyOf(connection, part), () => agentRequests[part](connection) as Promise<AgentThings[ThingPart][]>);

/** Reads the items when they are first shown. After that, only when the user refreshes them. */
export function useThings<Part extends ThingPart>(connection: string, part: Part): Reading<AgentThings[Part][]> {
    const key = keyOf(connection, part);
    useEffect(() => void readThings(connection, part), [connection, part, key]);
    return useTold(({ things }) => things.get(key) ?? unread) as Reading<AgentThings[Part][]>;
}
