// What the Agents told last. A list is read only while it is seen, and never twice at once.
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
import { isTryDue, outageAfter, type Outage } from "../backend/outages.ts";

export const agentRequests = {
    ...backend.client<JobSchedulerRequests>(JOB_SCHEDULER_CHANNELS),
    ...backend.client<JobCrudRequests>(JOB_CRUD_CHANNELS),
    ...backend.client<AlertRequests>(ALERT_CHANNELS),
    ...backend.client<ProxyRequests>(PROXY_CHANNELS),
};

/** Tells the server of a connection. All its databases have the same Agent. */
export const agentPlace = (connection: SavedConnection): string => placeOf({ ...connection, database: undefined });

interface Reading<Answer> {
    /** Stays when a later reading fails. */
    answer?: Answer;
    failure?: string;
    /** Since the first of the failures. */
    outage?: Outage;
    isReading: boolean;
    /** When the last one ended, in milliseconds since 1970. */
    at: number;
}

const unread: Reading<never> = { isReading: false, at: 0 };

/** What is known by connection goes by what that leads to, too: after a change it may be another server, where the same name is another job. */
interface Told {
    lists: ReadonlyMap<string, Reading<JobList>>;
    /** By connection and job. */
    histories: ReadonlyMap<string, Reading<JobHistory>>;
    /** By connection and part: alerts, operators or proxies. */
    things: ReadonlyMap<string, Reading<AgentThings[ThingPart][]>>;
}

export type ThingPart = keyof AgentThings;

const useTold = create<Told>(() => ({ lists: new Map(), histories: new Map(), things: new Map() }));

/** From the end of one reading to the next (ms). */
export const pace = 10_000;
/** How often somebody looks whether a reading is due (ms). */
const beat = 500;

const mostKept = 20;

/** What was asked for while it was being read: by then the answer may be an old one. */
const askedMeanwhile = new Set<string>();

async function read<Part extends keyof Told>(
    part: Part,
    key: string,
    ask: () => Promise<Told[Part] extends ReadonlyMap<string, Reading<infer Answer>> ? Answer : never>,
): Promise<void> {
    const put = (reading: Reading<unknown>): void =>
        useTold.setState((told) => {
            const kept = [...(told[part] as ReadonlyMap<string, Reading<unknown>>)].filter(([other]) => other !== key);
            // Histories are long, so only those of the jobs that were chosen last are kept.
            return { [part]: new Map([...kept.slice(-mostKept), [key, reading]]) };
        });
    const { answer, failure, outage, isReading, at } = useTold.getState()[part].get(key) ?? unread;
    if (isReading) {
        askedMeanwhile.add(`${part} ${key}`);
        return;
    }
    put({ answer, failure, outage, isReading: true, at });
    try {
        put({ answer: await ask(), isReading: false, at: Date.now() });
    } catch (error) {
        put({ answer, failure: (error as Error).message, outage: outageAfter(error, outage), isReading: false, at: Date.now() });
    }
    if (askedMeanwhile.delete(`${part} ${key}`)) {
        await read(part, key, ask);
    }
}

const keyOf = (connection: string, part = ""): string => JSON.stringify([connectionOf(connection) ?? connection, part]);

const listOf = (connection: string): Reading<JobList> => useTold.getState().lists.get(keyOf(connection)) ?? unread;

export const useJobList = (connection: string): Reading<JobList> => useTold(({ lists }) => lists.get(keyOf(connection)) ?? unread);
export const jobListOf = (connection: string): JobList | undefined => listOf(connection).answer;

/** `isAsked` says that the user wants it: what was refused may have been granted since, which only a new session knows. */
export function readJobs(connection: string, isAsked: boolean): Promise<void> {
    const { answer, failure } = listOf(connection);
    return read("lists", keyOf(connection), () =>
        agentRequests.list(connection, isAsked && (failure !== undefined || answer?.grant !== undefined)),
    );
}

/** Reads the list again and again while the component is shown. */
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

/** What had happened to a job when its history was read last. */
const readFor = new Map<string, string>();

/** The history of a job, read again whenever the list says that something has happened. */
export function useHistory(connection: string, job: ListedJob | undefined): Reading<JobHistory> {
    const id = job?.id ?? "";
    const happened = `${job?.lastRun} ${job?.outcome} ${job?.running?.since} ${job?.running?.lastStep} ${job?.running?.step}`;
    const key = keyOf(connection, id);
    const reading = useTold(({ histories }) => histories.get(key) ?? unread);
    // What failed is read again with each list.
    const list = useTold(({ lists }) => (reading.failure === undefined ? undefined : lists.get(keyOf(connection))?.answer));
    useEffect(() => {
        // The page and its panel often show the same job.
        if (id !== "" && !(readFor.get(key) === happened && useTold.getState().histories.get(key)?.isReading)) {
            readFor.set(key, happened);
            void read("histories", key, () => agentRequests.history(connection, id));
        }
    }, [connection, id, key, happened, list]);
    return reading;
}

export const readThings = (connection: string, part: ThingPart): Promise<void> =>
    read("things", keyOf(connection, part), () => agentRequests[part](connection) as Promise<AgentThings[ThingPart][]>);

/** Read once when they are shown, and when somebody asks for it. */
export function useThings<Part extends ThingPart>(connection: string, part: Part): Reading<AgentThings[Part][]> {
    const key = keyOf(connection, part);
    useEffect(() => void readThings(connection, part), [connection, part, key]);
    return useTold(({ things }) => things.get(key) ?? unread) as Reading<AgentThings[Part][]>;
}
