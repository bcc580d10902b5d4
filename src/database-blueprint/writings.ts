/*
 * Writes blueprints and keeps the state of each write in a store, under the id of its tab. A
 * record moves from a share with a cancel function to either a result or a failure, and each step
 * replaces the record. Pages read it through a hook, commands through a plain function. Closing a
 * tab cancels its write and drops its record.
 */
import { create } from "zustand";
import type { WrittenBlueprint } from "../../backend/database-blueprint/databaseBlueprintTypes.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { onTabClosed } from "../stores/workspaceStore.ts";
import { blueprintRequests } from "./blueprintRequests.ts";
import type { BlueprintState } from "./blueprintState.ts";

/** The state of a blueprint that is being written or has been written. */
export interface Writing {
    /** From 0 to 1. Only set while it is being written. */
    share?: number;
    written?: WrittenBlueprint;
    /** Where it was written. The user may have chosen another place since. */
    path?: string;
    failure?: string;
    cancel?: () => void;
}

/**
 * One shared object, so the hook returns the same value for a tab without a record and causes no
 * needless renders.
 */
const nothing: Writing = {};
const useWritings = create<{ writings: ReadonlyMap<string, Writing> }>(() => ({ writings: new Map() }));

/**
 * A snapshot for code outside of rendering; components use the hook below to follow changes.
 */
export const writingOf = (tab: string): Writing => useWritings.getState().writings.get(tab) ?? nothing;
export const useWriting = (tab: string): Writing => useWritings(({ writings }) => writings.get(tab) ?? nothing);

const put = (tab: string, writing: Writing): void =>
    useWritings.setState(({ writings }) => ({ writings: new Map(writings).set(tab, writing) }));

export const forgetWriting = (tab: string): void =>
    useWritings.setState(({ writings }) => ({ writings: new Map([...writings].filter(([other]) => other !== tab)) }));

/** Files from an earlier blueprint are only removed if the user agrees. */
async function offerRemoval(path: string, obsolete: string[]): Promise<void> {
    if (obsolete.length === 0) {
        return;
    }
    const label = `Remove ${counted(obsolete.length, "file")}`;
    // At most ten files are named: of 12, the text lists ten and adds "and more", but agreeing
    // removes all 12.
    const choice = await ask({
        title: `Remove ${counted(obsolete.length, "file")} of objects that no longer exist?`,
        text: `They are no longer part of the blueprint, but a database created from it would still contain their objects: ${obsolete.slice(0, 10).join(", ")}${obsolete.length > 10 ? " and more" : ""}.`,
        stay: "Keep them",
        choices: [{ id: "remove", label, kind: "danger" }],
    });
    if (choice) {
        await blueprintRequests.removeObsolete(path, obsolete);
    }
}

export async function writeBlueprint(tab: string, { source, path, withRows }: BlueprintState): Promise<void> {
    const tables = withRows.map((key) => {
        // Each key is a JSON array of schema and table, so ["public","orders"] gives schema
        // "public" and name "orders".
        const [schema, name] = JSON.parse(key) as [string, string];
        return { schema, name };
    });
    // The present record is spread so that its cancel function survives each report of progress.
    const writing = blueprintRequests.write(source!, tables, path!).onPart((share) => put(tab, { ...writingOf(tab), share }));
    let isWanted = true;
    const cancel = (): void => {
        isWanted = false;
        writing.cancel();
    };
    // Replaces the outcome of an earlier write, which the error handling below relies on to tell
    // whether this write has finished.
    put(tab, { share: 0, cancel });
    try {
        const written = await writing;
        // Stored before the question about obsolete files, so the result shows while the user
        // decides. Without a share and a cancel function the tab no longer counts as writing.
        put(tab, { written, path: path! });
        await offerRemoval(path!, written.obsolete);
    } catch (error) {
        const { message } = error as Error;
        // After a cancel the rejection is expected, so the record goes without a message.
        if (!isWanted) {
            forgetWriting(tab);
        } else if (writingOf(tab).written) {
            tell(message, { failed: true });
        } else {
            put(tab, { failure: message });
        }
    }
}

// The cancel function has to be called first, because it is part of the record that is then
// forgotten.
onTabClosed(({ id }) => {
    writingOf(id).cancel?.();
    forgetWriting(id);
});
