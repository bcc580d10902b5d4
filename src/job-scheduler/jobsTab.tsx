/*
 * Defines the tab that shows a server's jobs or, if `part` is set, its alerts, operators or
 * proxies. openJobs looks for a tab with the same connection before it opens one. The state holds
 * only what is needed to show the same view again; edits of an item are kept in thingDrafts.ts
 * under the tab's ID, which is where mayClose looks for them.
 */
import { lazy } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { connectionOf, useConnection } from "../connections/connectionStore.ts";
import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { openNewJob } from "./openJob.ts";
import { ask } from "../pieces/questions.tsx";
import { readJobs, readThings, type ThingPart } from "./agentStore.ts";
import { hasChangedThing, nameOfDraft } from "./thingDrafts.ts";

export interface JobsState {
    connection: string;
    /** The ID of the selected job. */
    chosen?: string;
    /** The part of the Agent that is shown instead of the jobs. */
    part?: ThingPart;
}

/**
 * `satisfies` checks the names against ThingPart, while the wider type lets `includes` take a
 * stored value of unknown type.
 */
const parts: readonly unknown[] = ["alerts", "operators", "proxies"] satisfies ThingPart[];

export const hasJobs = (connection: SavedConnection | undefined): boolean => connection?.engine === "mssql";

const kind = "jobs";

/** Shows the jobs of a server, in the tab that already has them if there is one. */
export function openJobs({ id }: SavedConnection): void {
    // The kind is compared first, because the state has the shape of JobsState only in tabs of
    // this kind.
    const open = useWorkspaceStore.getState().tabs.find((tab) => tab.kind === kind && (tab.state as JobsState).connection === id);
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab(kind, "Jobs", { connection: id } satisfies JobsState), "Jobs");
    }
}

const JobsPage = lazy(() => import("./JobsPage.tsx"));

export const jobsTab: TabKind<JobsState> = {
    name: "Jobs",
    icon: "job",
    // The tab can only be opened from a connection.
    beginnings: [],
    restore(stored) {
        // Each stored field is checked by itself. A `part` that isn't in the list is left out, so
        // the tab shows the jobs.
        const { connection, chosen, part } = (stored ?? {}) as Partial<Record<keyof JobsState, unknown>>;
        return {
            connection: typeof connection === "string" ? connection : "",
            ...(typeof chosen === "string" && { chosen }),
            ...(parts.includes(part) && { part: part as ThingPart }),
        };
    },
    useSigns(_, { connection }) {
        const on = useConnection(connection);
        return { engine: on?.engine, place: on?.name ?? "its connection is gone" };
    },
    commands: {
        newJob: {
            label: "New job",
            applies: (_, { connection }) => connectionOf(connection)?.readOnly !== true,
            run: (_, { connection }) => openNewJob(connection),
        },
        readJobs: {
            label: "Refresh the jobs",
            keys: ["F5"],
            // Reads again what the tab shows: the items of the chosen part, or else the jobs.
            run: (_, { connection, part }) => void (part ? readThings(connection, part) : readJobs(connection, true)),
        },
    },
    async mayClose(id) {
        const question = { title: `Close without saving ${nameOfDraft(id)}?`, text: "Your changes would be lost.", stay: "Stay" };
        // Without changes the tab closes unasked. The draft is deleted when the tab closes, so
        // unlike a job's changes it can't be restored later.
        return !hasChangedThing(id) || (await ask({ ...question, choices: [{ id: "close", label: "Close", kind: "danger" }] })) === "close";
    },
    render: (props) => <JobsPage {...props} />,
};
