// The jobs that are being edited, by tab. Unsaved changes are kept in the tab's text.
import { create } from "zustand";
import { planJob } from "../../backend/job-scheduler/mssql/jobPlan.ts";
import type { AgentCall } from "../../backend/job-scheduler/mssql/agentCalls.ts";
import type { JobOffers } from "../../backend/job-scheduler/types/agentPropertyTypes.ts";
import type { JobDefinition } from "../../backend/job-scheduler/types/jobTypes.ts";
import type { Failure } from "../../desktop/requests.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { onTabClosed, readTabText, setTabState, setTabSubject, useWorkspaceStore, writeTabText } from "../stores/workspaceStore.ts";
import { agentPlace, agentRequests, readJobs } from "./agentStore.ts";
import { copyOf, madeAgain, newJob, whyUnfinished } from "./jobDraft.ts";
import { rebaseJob, type RebasedJob } from "./jobRebase.ts";

export interface JobState {
    connection: string;
    /** Missing until a new job has been saved. */
    job?: string;
    /** For a new job, the one that it is copied from. */
    copied?: string;
}

export interface JobEditor {
    /** The job on the server; missing for a new one. */
    before?: JobDefinition;
    job: JobDefinition;
    /** The server that the job was read from. */
    place?: string;
    offers: JobOffers;
    /** The key of the step whose details are shown. */
    step?: string;
    isSaving?: boolean;
    /** What has changed on the server in the meantime, or why the server refused. */
    news?: string;
}

type Open = { is: "opening" } | { is: "failed"; why: string } | { is: "open"; editor: JobEditor };

export const useJobEditors = create<{ tabs: ReadonlyMap<string, Open> }>(() => ({ tabs: new Map() }));

function put(tab: string, open: Open): void {
    // The tab may have been closed before the answer came.
    if (useWorkspaceStore.getState().getTab(tab)) {
        useJobEditors.setState(({ tabs }) => ({ tabs: new Map(tabs).set(tab, open) }));
    }
}

export function editorIn(tab: string): JobEditor | undefined {
    const open = useJobEditors.getState().tabs.get(tab);
    return open?.is === "open" ? open.editor : undefined;
}

export function changeEditor(tab: string, changes: Partial<JobEditor>): void {
    const editor = editorIn(tab);
    if (editor) {
        put(tab, { is: "open", editor: { ...editor, ...changes } });
    }
}

const placeNow = (connection: string): string | undefined => {
    const on = connectionOf(connection);
    return on && agentPlace(on);
};

const stateOf = (tab: string): JobState => useWorkspaceStore.getState().getTab(tab)!.state as JobState;

/** The calls that saving the job would make. The page only shows those of a new job once it is complete. */
export const callsOf = ({ before, job }: JobEditor): AgentCall[] => planJob(before, job);

const isTouched = (editor: JobEditor): boolean =>
    editor.before
        ? callsOf(editor).length > 0
        : editor.job.name !== "" || editor.job.steps.some(({ name, command }) => name !== "" || command !== "");

export const isUnsaved = (tab: string): boolean => {
    const editor = editorIn(tab);
    return editor !== undefined && isTouched(editor);
};

function keep(tab: string): void {
    const { before, job, place } = editorIn(tab)!;
    // Converted to text now, because the editor may be gone when the text is written.
    const text = JSON.stringify(isUnsaved(tab) ? { before, job, place } : {});
    writeTabText(tab, () => text);
    setTabSubject(tab, job.name || "New job");
}

/** Replaces the job with a changed one. */
export function editJob(tab: string, change: (job: JobDefinition) => JobDefinition): void {
    const editor = editorIn(tab);
    if (editor && !editor.isSaving) {
        changeEditor(tab, { job: change(editor.job), news: undefined });
        keep(tab);
    }
}

const changedMeanwhile = ({ lost, again }: Pick<RebasedJob, "lost" | "again">): string =>
    `Someone else has changed this job in the meantime. Your changes have been added to the current version${
        lost.length > 0 ? `, except those to ${lost.join(", ")}. Please make them again` : ""
    }.${again.map((name) => ` ${name} was deleted, and saving creates it again.`).join("")}`;

const deletedMeanwhile = "Someone else has deleted this job. Saving creates it again.";

const leadsElsewhere =
    "The connection now leads to another server, which doesn't have this job. Your changes are kept until it leads back.";

/** Reads the job from the server, and restores unsaved changes. */
export async function openEditor(tab: string): Promise<void> {
    const { connection, job: id, copied } = stateOf(tab);
    const place = placeNow(connection);
    const chosen = editorIn(tab)?.step;
    put(tab, { is: "opening" });
    try {
        const [text, offers] = await Promise.all([readTabText(tab), agentRequests.offers(connection)]);
        const kept = (text === "" ? {} : JSON.parse(text)) as Partial<Pick<JobEditor, "before" | "job" | "place">>;
        let before: JobDefinition | undefined;
        try {
            before = id === undefined ? undefined : await agentRequests.read(connection, id);
        } catch (error) {
            if (!kept.job || (error as Failure).kind !== "JobGone") {
                throw error;
            }
            if (kept.place !== undefined && kept.place !== place) {
                throw new Error(leadsElsewhere, { cause: error });
            }
            if (useJobEditors.getState().tabs.get(tab)?.is === "opening") {
                const job = madeAgain(kept.job);
                setTabState(tab, { connection } satisfies JobState);
                put(tab, { is: "open", editor: { job, place, offers, step: job.steps[0]?.key, news: deletedMeanwhile } });
                keep(tab);
            }
            return;
        }
        const begin = async (): Promise<JobDefinition> =>
            copied === undefined
                ? newJob(connectionOf(connection)?.database ?? "master")
                : copyOf(await agentRequests.read(connection, copied));
        // Pelquin may have been closed right after a new job was saved.
        const was = kept.before ?? kept.job;
        const rebased = was && before && rebaseJob(was, kept.job!, before);
        const job = rebased?.job ?? kept.job ?? before ?? (await begin());
        const isOther = rebased && planJob(was, before!).length > 0 && planJob(before, job).length > 0;
        if (useJobEditors.getState().tabs.get(tab)?.is === "opening") {
            const editor: JobEditor = {
                job,
                place,
                offers,
                step: (job.steps.find(({ key }) => key === chosen) ?? job.steps[0])?.key,
                ...(before && { before }),
                ...(isOther && { news: changedMeanwhile(rebased) }),
            };
            put(tab, { is: "open", editor });
            keep(tab);
        }
    } catch (error) {
        if (useJobEditors.getState().tabs.get(tab)?.is === "opening") {
            put(tab, { is: "failed", why: (error as Error).message });
        }
    }
}

/** The first field with an invalid text. */
const wrongField = (tab: string): HTMLInputElement | null => document.querySelector(`[data-job="${tab}"] input:invalid`);

const saves = new Map<string, Promise<boolean>>();

/** Settles when the save that is running has ended, with whether the job has been saved. */
export const savingOf = (tab: string): Promise<boolean> | undefined => saves.get(tab);

/** Runs all calls that are shown, or none. Returns whether the job has been saved. */
export function saveJob(tab: string): Promise<boolean> {
    const own = savingOf(tab) ?? save(tab).finally(() => saves.delete(tab));
    saves.set(tab, own);
    return own;
}

async function save(tab: string): Promise<boolean> {
    const editor = editorIn(tab)!;
    const { before, job } = editor;
    const { connection, job: id } = stateOf(tab);
    const wrong = wrongField(tab);
    // A job that was already incomplete on the server can still be changed.
    const unfinished = whyUnfinished(job);
    const why = wrong?.validationMessage ?? (before && whyUnfinished(before) === unfinished ? undefined : unfinished);
    if (why !== undefined) {
        wrong?.focus();
        tell(why, { failed: true });
        return false;
    }
    changeEditor(tab, { isSaving: true, news: undefined });
    const show = (saved: JobDefinition): true => {
        // The user may have selected another step in the meantime.
        const at = job.steps.findIndex(({ key }) => key === editorIn(tab)?.step);
        changeEditor(tab, { isSaving: false, before: saved, job: saved, step: saved.steps[at]?.key });
        tell(`${saved.name} has been saved.`);
        return true;
    };
    try {
        const saved = await agentRequests.save(connection, before && { id: id!, job: before }, callsOf(editor));
        if (saved.is === "changed") {
            const rebased = saved.job && rebaseJob(before!, job, saved.job);
            if (rebased && rebased.lost.length === 0 && planJob(saved.job, rebased.job).length === 0) {
                // The server already has these changes. This happens if the answer to an earlier save was lost.
                return show(saved.job!);
            }
            if (!rebased && editor.place !== placeNow(connection)) {
                changeEditor(tab, { isSaving: false, news: leadsElsewhere });
                return false;
            }
            const chosen = job.steps.find(({ key }) => key === editorIn(tab)?.step)?.name;
            changeEditor(
                tab,
                rebased
                    ? {
                          isSaving: false,
                          before: saved.job,
                          job: rebased.job,
                          step: (rebased.job.steps.find(({ name }) => name === chosen) ?? rebased.job.steps[0])?.key,
                          news: `Nothing has been saved yet. ${changedMeanwhile(rebased)}`,
                      }
                    : { isSaving: false, before: undefined, job: madeAgain(job), news: deletedMeanwhile },
            );
            if (!saved.job) {
                setTabState(tab, { connection } satisfies JobState);
            }
            return false;
        }
        if (saved.is === "unread") {
            const known = saved.id ?? id;
            setTabState(tab, { connection, ...(known !== undefined && { job: known }) } satisfies JobState);
            changeEditor(tab, {
                isSaving: false,
                ...(known !== undefined && { before: job }),
                news: `The job has been saved, but could not be read again: ${saved.why}`,
            });
            return true;
        }
        setTabState(tab, { connection, job: saved.id } satisfies JobState);
        return show(saved.job);
    } catch (error) {
        const { message, kind } = error as Failure;
        // Only a refusal by the server guarantees that everything was rolled back.
        const look = before ? "Refresh the job (F5) to see its current state." : "The list of jobs shows whether it exists.";
        const rest = kind === "StatementError" ? "Nothing was changed." : look;
        changeEditor(tab, { isSaving: false, news: `${message.replace(/\.?$/, ".")} ${rest}` });
        return false;
    } finally {
        if (editorIn(tab)) {
            keep(tab);
        }
        void readJobs(connection, false);
    }
}

/** Restores the job as it is on the server. */
export function undoAll(tab: string): void {
    const { before, job } = editorIn(tab)!;
    const back = before ?? newJob(connectionOf(stateOf(tab).connection)?.database ?? "master");
    editJob(tab, () => back);
    changeEditor(tab, { step: back.steps[0]?.key });
    tell("Your changes have been undone.", {
        action: { label: "Restore them", run: () => editorIn(tab)?.before === before && editJob(tab, () => job) },
    });
}

onTabClosed(({ id, kind }) => {
    if (kind === "job") {
        useJobEditors.setState(({ tabs }) => ({ tabs: new Map([...tabs].filter(([tab]) => tab !== id)) }));
    }
});
