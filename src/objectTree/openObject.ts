import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { engines } from "../../language/engines.ts";
import { loadObjects } from "../metaInfo/metaInfoStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { openTab, renameTab, writeTabText } from "../stores/workspaceStore.ts";

interface Place {
    connection: SavedConnection;
    database: string | undefined;
}

export function openScript({ connection, database }: Place, text: string): string {
    const id = openTab("script", "Script", { language: engines[connection.engine].language, connection: connection.id, database });
    writeTabText(id, () => text);
    return id;
}

/** Shows the text that an object was made by. */
export async function openDefinition(place: Place, object: ObjectName): Promise<void> {
    const [whole] = await loadObjects(place.connection.id, place.database, [object]);
    if (whole && "definition" in whole && whole.definition !== "") {
        renameTab(openScript(place, whole.definition), object.name);
    } else {
        tell(`Your login may not read the text of ${object.name}.`, { failed: true });
    }
}
