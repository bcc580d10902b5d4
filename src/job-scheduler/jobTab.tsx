/*
 * Defines the tab in which one job is edited: how its stored state is restored, what its label
 * shows, its commands and the question before it closes. The restored state holds just the
 * connection and the IDs of the job or of the one it copies. The edited values live in
 * jobEditors.ts and are looked up by the tab's ID. Commands and the closing question read the
 * editor when they run, whereas useSigns subscribes to it.
 */
import { lazy } from "react";
import { connectionOf, useConnection } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import type { TabKind } from "../tabs/tabKind.ts";
import { editorIn, isUnsaved, openEditor, saveJob, savingOf, undoAll, useJobEditors, type JobState } from "./jobEditors.ts";

const JobPage = lazy(() => import("./JobPage.tsx"));

/**
 * False during a save too, so none of the three commands applies until the save has ended.
 */
const isOpen = (id: string): boolean => editorIn(id) !== undefined && !editorIn(id)!.isSaving;

async function mayCloseJob(id: string, { connection }: JobState): Promise<boolean> {
    // The save under way is awaited before isUnsaved is read, because its result decides whether a
    // question is needed.
    if ((await savingOf(id)) || !isUnsaved(id)) {
        return true;
    }
    const { job } = editorIn(id)!;
    // On a read-only connection the choice to save is left out.
    const choice = await ask({
        title: `Close ${job.name || "the new job"}?`,
        text: "It has unsaved changes. They will be restored when you reopen the tab.",
        stay: "Stay",
        choices: [
            { id: "close", label: "Close without saving" },
            ...(connectionOf(connection)?.readOnly ? [] : [{ id: "save" as const, label: "Save", kind: "next" as const }]),
        ],
    });
    // After "save" the result of saveJob decides, so a save that gives false keeps the tab open,
    // as does any other answer.
    return choice === "close" || (choice === "save" && saveJob(id));
}

export const jobTab: TabKind<JobState> = {
    name: "Job",
    icon: "job",
    // The tab can only be opened from the list of jobs.
    beginnings: [],
    restore(stored) {
        // The stored value may have any shape. Fields of the wrong type are dropped, and a missing
        // connection becomes an empty string.
        const { connection, job, copied } = (stored ?? {}) as Partial<Record<keyof JobState, unknown>>;
        return {
            connection: typeof connection === "string" ? connection : "",
            ...(typeof job === "string" && { job }),
            ...(typeof copied === "string" && { copied }),
        };
    },
    useSigns(id, { connection }) {
        const on = useConnection(connection);
        const open = useJobEditors(({ tabs }) => tabs.get(id));
        const editor = open?.is === "open" ? open.editor : undefined;
        // A save takes precedence over the mark for changes, as the job may still count as unsaved
        // while it runs.
        const mark = editor?.isSaving ? "running" : editor && isUnsaved(id) ? "changed" : undefined;
        return {
            engine: on?.engine,
            place: on?.name ?? "its connection is gone",
            isConnected: editor !== undefined,
            ...(mark && { mark }),
        };
    },
    commands: {
        saveJob: {
            label: "Save the job",
            keys: ["Ctrl+S"],
            applies: (id, { connection }) => isOpen(id) && isUnsaved(id) && connectionOf(connection)?.readOnly !== true,
            run: (id) => void saveJob(id),
        },
        undoJob: { label: "Undo all changes to the job", applies: (id) => isOpen(id) && isUnsaved(id), run: undoAll },
        readJob: {
            label: "Refresh the job",
            keys: ["F5"],
            // A new or copied job has no `job` in its state, so there is nothing to read again.
            applies: (id, { job }) => isOpen(id) && job !== undefined,
            run: (id) => void openEditor(id),
        },
    },
    mayClose: mayCloseJob,
    render: (props) => <JobPage {...props} />,
};
