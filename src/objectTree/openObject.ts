/*
 * Opens scripts in new tabs, either with a given text or with the statement that created an
 * object. openDefinition tries the server's current text first, then the definition from
 * loadObjects, and ends in either openScript or a message that says why there is no text.
 */
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { engines } from "../../language/engines.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import { databaseOf, loadObjects, metaInfoRequests } from "../metaInfo/metaInfoStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { openTab, renameTab, writeTabText } from "../stores/workspaceStore.ts";
import { opensLater } from "../workspace/openLater.ts";

export function openScript({ connection, database }: DatabasePlace, text: string, name = ""): string {
    const id = openTab("script", "Script", { language: engines[connection.engine].language, connection: connection.id, database });
    writeTabText(id, () => text);
    renameTab(id, name);
    return id;
}

/**
 * Shows the statement that created an object. The server is asked for it, because others may have changed the object since its database was
 * read. Running an old text would undo that.
 */
export async function openDefinition(place: DatabasePlace, object: ObjectName): Promise<void> {
    const { connection, database } = place;
    const { kind, schema, name, signature } = object;
    // Obtained before the first await, and called only once there is a text to show.
    const openNow = opensLater();
    let text: string | undefined;
    let failure: Error | undefined;
    let whole: Awaited<ReturnType<typeof loadObjects>>[number] | undefined;
    try {
        text = await metaInfoRequests.currentText(connection.id, database, { kind, schema, name, signature });
    } catch (error) {
        failure = error as Error;
    }
    try {
        // Runs if the request failed or gave no text. Otherwise the empty array leaves whole
        // undefined.
        [whole] = text === undefined ? await loadObjects(connection.id, database, [object]) : [];
    } catch (error) {
        // Keeps the first failure, which is the one from asking for the current text.
        failure ??= error as Error;
    }
    // An empty definition counts as no text.
    text ??= whole && "definition" in whole && whole.definition !== "" ? whole.definition : undefined;
    if (text !== undefined) {
        const found = text;
        openNow(() => openScript(place, found, name));
        // With a text, a failure can only come from the first request, so the text shown is the
        // one from loadObjects.
        if (failure) {
            tell(`The server didn't return the text of ${name}, so this one may be old: ${failure.message}`, { failed: true });
        }
    } else if (failure) {
        tell(`The text of ${name} could not be read: ${failure.message}`, { failed: true });
    } else if (databaseOf(connection.id, database).provenance?.source === "names") {
        tell(`The text of ${name} isn't known yet: its database is still being read.`, { failed: true });
    } else {
        tell(`Your login can't read the text of ${name}.`, { failed: true });
    }
}
