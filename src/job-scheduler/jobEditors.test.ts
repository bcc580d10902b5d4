/*
 * Checks what happens to unsaved job changes when the job on the server is changed, deleted or out
 * of reach. The editors talk to a backend started for these tests, whose job handlers answer from
 * the variable `onServer`. A test plays the part of the server, or of another user, by assigning
 * that variable between two calls. The tests share it along with the stores, so they depend on
 * running in order.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { JobGone } from "../../backend/job-scheduler/providers/mssqlAgentProvider.ts";
import {
    JOB_CRUD_CHANNELS,
    JOB_SCHEDULER_CHANNELS,
    type JobCrudRequests,
    type JobSchedulerRequests,
} from "../../backend/job-scheduler/requests.ts";
import type { JobDefinition } from "../../backend/job-scheduler/types/jobTypes.ts";
import { registerWorkspaceIpcHandlers } from "../../backend/workspace/ipcHandlers.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { backend } from "../backend/index.ts";
import { loadWorkspace, openTab, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { jobListOf, readJobs } from "./agentStore.ts";
import { addSchedule, newJob } from "./jobDraft.ts";
import { callsOf, editJob, editorIn, isUnsaved, openEditor, saveJob } from "./jobEditors.ts";

const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
const [step] = newJob("Shop").steps;
/**
 * The step has key "1" because saved steps are numbered by position, and `startStep` refers to
 * that key.
 */
const scheduled = addSchedule(
    { ...newJob("Shop"), name: "Nightly", startStep: "1", steps: [{ ...step!, key: "1", name: "Load" }] },
    20_270_101,
);
let onServer: JobDefinition | undefined = { ...scheduled, schedules: [{ ...scheduled.schedules[0]!, key: "12", jobs: 1 }] };
let end: () => Promise<void>;

beforeAll(async () => {
    end = await openBackend(backend, (ipc) => {
        registerWorkspaceIpcHandlers(ipc, userData);
        ipc.handle<Pick<JobCrudRequests, "read" | "offers" | "save">>(JOB_CRUD_CHANNELS, {
            // Answers each save with "changed" and stores nothing, so `saveJob` has to compare its
            // edits with `onServer`. A missing job leads it to the branches for a deleted job or
            // another server.
            save: async () => ({ is: "changed", job: onServer }),
            async read() {
                if (!onServer) {
                    // `openEditor` recognises a deleted job by the error kind "JobGone"; with
                    // another kind it would show a failure instead of restoring the kept changes.
                    throw new JobGone("This job no longer exists.");
                }
                return onServer;
            },
            offers: async () => ({ operators: [], categories: [], proxies: [], schedules: [] }),
        });
        ipc.handle<Pick<JobSchedulerRequests, "list">>(JOB_SCHEDULER_CHANNELS, {
            list: async () => ({ now: "2027-01-01T09:41:07", offset: "+01:00", jobs: [{ id: "A5", name: "Nightly", enabled: true }] }),
        });
    });
    await loadWorkspace({ kind: "script", state: null });
});
afterAll(async () => {
    await end();
    rmSync(userData, { recursive: true });
});

test("if the answer to a save was lost, saving again reports that the job has been saved", async () => {
    // Before saving, `saveJob` searches the page for an invalid input. Finding null lets the save
    // go on, also in the last test, which doesn't stub `document` itself.
    vi.stubGlobal("document", { querySelector: () => null });
    const tab = openTab("job", "Job", { connection: "s", job: "A5" });
    await openEditor(tab);
    editJob(tab, (job) => ({ ...job, description: "Loads the prices" }));
    const before = onServer!;
    // The server now has the edited description while the editor still holds the old job as
    // `before`, as if an earlier save had succeeded unnoticed.
    onServer = { ...before, description: "Loads the prices" };
    expect(await saveJob(tab)).toBe(true);
    expect(isUnsaved(tab)).toBe(false);
    onServer = before;
});

test("unsaved changes survive an immediate refresh, and the deletion of the job", async () => {
    const tab = openTab("job", "Job", { connection: "s", job: "A5" });
    await openEditor(tab);
    editJob(tab, (job) => ({ ...job, description: "Loads the prices" }));
    // Opening again replaces the editor in memory, so the description can only come back from the
    // tab's text.
    await openEditor(tab);
    expect(editorIn(tab)?.job.description).toBe("Loads the prices");

    onServer = undefined;
    await openEditor(tab);
    expect(editorIn(tab)).toMatchObject({ job: { description: "Loads the prices" }, news: expect.stringContaining("deleted") });
    // The id is gone from the tab's state, so the next save creates a job instead of changing A5.
    expect(useWorkspaceStore.getState().getTab(tab)!.state).toEqual({ connection: "s" });
    // The job's schedule was deleted with it.
    expect(callsOf(editorIn(tab)!).map(({ procedure }) => procedure)).toContain("sp_add_jobschedule");
});

const leadTo = (host: string): void => useConnectionStore.setState({ connections: [{ id: "s", name: "Shop", engine: "mssql", host }] });

test("after a connection has been edited to lead to another server, the jobs of the previous one aren't shown", async () => {
    leadTo("test");
    await readJobs("s", false);
    expect(jobListOf("s")?.jobs).toHaveLength(1);
    const tab = openTab("job", "Job", { connection: "s", job: "A5" });
    onServer = { ...scheduled };
    await openEditor(tab);
    editJob(tab, (job) => ({ ...job, description: "Loads the prices" }));
    leadTo("production");
    expect(jobListOf("s")).toBeUndefined();

    // A job that is missing on another server hasn't been deleted.
    onServer = undefined;
    // The editor's place differs from the current one, so the job keeps its id and isn't turned
    // into a new one.
    expect(await saveJob(tab)).toBe(false);
    expect(editorIn(tab)?.news).toContain("leads to another server");
    await openEditor(tab);
    // Opening fails here before anything is written, which leaves the kept text intact for when
    // the connection leads back.
    expect(editorIn(tab)).toBeUndefined();
    leadTo("test");
    onServer = { ...scheduled };
    await openEditor(tab);
    expect(editorIn(tab)?.job.description).toBe("Loads the prices");
});
