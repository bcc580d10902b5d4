/*
 * Keeps the list of saved structures in step with the backend: loading replaces it, saving appends
 * to it and removing filters it. The list changes only after a request has succeeded, so a failure
 * leaves it as it was and is told in a toast.
 */
import { create } from "zustand";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { SchemaSnapshot } from "../../backend/schema-compare/requests.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { structureRequests } from "./structureStore.ts";

/** The structures of databases that the user has saved. */
export const useSnapshots = create<{ snapshots: readonly SchemaSnapshot[] }>(() => ({ snapshots: [] }));

export async function loadSnapshots(): Promise<void> {
    try {
        useSnapshots.setState({ snapshots: await structureRequests.snapshots() });
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

/**
 * The time tells apart several snapshots of one database, down to the minute. The year isn't
 * shown.
 */
export const snapshotName = ({ name, at }: SchemaSnapshot): string =>
    `${name} on ${new Date(at).toLocaleString("en-GB", { day: "numeric", month: "short", hour: "2-digit", minute: "2-digit" })}`;

/** The parts of a read. Any of them may take longest, so they count the same. */
const parts = ["tables", "routines", "views", "sequences", "types"];

export async function saveStructure({ id, name }: SavedConnection, database: string | undefined): Promise<void> {
    const saving = structureRequests.saveSnapshot(
        { connection: id, ...(database !== undefined && { database }) },
        database === undefined ? name : `${name}, ${database}`,
    );
    const text = `Saving the structure of ${database ?? name}`;
    const shown = tellWork(text, () => saving.cancel());
    try {
        // There are five parts and the divisor is six, so "tables" gives 1/6 and "types" 5/6. A
        // message without a part gives 1, and a part that isn't in the list gives 0, since
        // `indexOf` returns -1.
        const snapshot = await saving.onPart(({ part }) => shown.update(text, part ? (parts.indexOf(part) + 1) / (parts.length + 1) : 1));
        useSnapshots.setState(({ snapshots }) => ({ snapshots: [...snapshots, snapshot] }));
        tell(`The structure of ${database ?? name} has been saved. You can choose it when you compare structures.`);
    } catch (error) {
        // Cancelling was the user's own choice, so it isn't told as a failure.
        if (!wasCancelled(error)) {
            tell(`The structure of ${database ?? name} could not be saved: ${(error as Error).message}`, { failed: true });
        }
    } finally {
        // Runs after success, failure and cancelling alike, so the progress message doesn't
        // outlive the request.
        shown.end();
    }
}

export async function removeSnapshot(snapshot: SchemaSnapshot): Promise<void> {
    try {
        await structureRequests.removeSnapshot(snapshot.id);
        useSnapshots.setState(({ snapshots }) => ({ snapshots: snapshots.filter(({ id }) => id !== snapshot.id) }));
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
