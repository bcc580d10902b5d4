import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import { nameOfPath } from "../files/paths.ts";
import { openTab, setTabSubject } from "../stores/workspaceStore.ts";
import { askForFile } from "./chooseImportFile.ts";
import { copyDropped, hasRows } from "./droppedImport.ts";
import type { ImportState } from "./importState.ts";

type Target = Pick<ImportState, "connection" | "database" | "schema" | "table">;

/** Opens a tab that shows what an import of this file would do. */
function showImport(file: string, target: Target): void {
    const state: ImportState = { file, ...target, known: {}, columns: {} };
    setTabSubject(openTab("import", "Import", state), nameOfPath(file));
}

async function openImport(target: Target): Promise<void> {
    const chosen = await askForFile();
    if (chosen) {
        showImport(chosen.path, target);
    }
}

/** Imports a file into a table, or into a new one in the same database. */
export const importInto = (connection: SavedConnection, database: string | undefined, table?: Pick<ObjectName, "schema" | "name">): void =>
    void openImport({ connection: connection.id, database, ...(table && { schema: table.schema, table: table.name }) });

function targetAt(place: DatabasePlace | undefined): Target {
    const { connections } = useConnectionStore.getState();
    const only = connections.length === 1 ? connections[0] : undefined;
    return place ? { connection: place.connection.id, database: place.database } : { connection: only?.id };
}

/** Imports a file into the given database. If there are several and none is given, the user chooses one. */
export const importFile = (place?: DatabasePlace): void => void openImport(targetAt(place));

/** Opens an import for each file with rows, and returns the other files. */
export async function importDropped(files: readonly File[], place?: DatabasePlace): Promise<File[]> {
    const others: File[] = [];
    for (const file of files) {
        if (await hasRows(file)) {
            const path = await copyDropped(file);
            if (path !== undefined) {
                showImport(path, targetAt(place));
            }
        } else {
            others.push(file);
        }
    }
    return others;
}
