import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { engines } from "../../language/engines.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import { databaseOf, loadObjects } from "../metaInfo/metaInfoStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { openTab, renameTab, writeTabText } from "../stores/workspaceStore.ts";
import { opensLater } from "../workspace/openLater.ts";

export function openScript({ connection, database }: DatabasePlace, text: string, name = ""): string {
    const id = openTab("script", "Script", { language: engines[connection.engine].language, connection: connection.id, database });
    writeTabText(id, () => text);
    renameTab(id, name);
    return id;
}

/** Shows the statement that created an object. */
export async function openDefinition(place: DatabasePlace, object: ObjectName): Promise<void> {
    const openNow = opensLater();
    let whole: Awaited<ReturnType<typeof loadObjects>>[number] | undefined;
    try {
        [whole] = await loadObjects(place.connection.id, place.database, [object]);
    } catch (error) {
        tell(`The text of ${object.name} could not be read: ${(error as Error).message}`, { failed: true });
        return;
    }
    if (whole && "definition" in whole && whole.definition !== "") {
        openNow(() => openScript(place, whole.definition, object.name));
    } else if (databaseOf(place.connection.id, place.database).provenance?.source === "names") {
        tell(`The text of ${object.name} isn't known yet: its database is still being read.`, { failed: true });
    } else {
        tell(`Your login can't read the text of ${object.name}.`, { failed: true });
    }
}
