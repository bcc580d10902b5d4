import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { nameOfPath } from "../files/paths.ts";
import { openTab, setTabSubject } from "../stores/workspaceStore.ts";
import { askForFile } from "./chooseImportFile.ts";
import type { ImportState } from "./importState.ts";

type Target = Pick<ImportState, "connection" | "database" | "schema" | "table">;

/** Has the user choose a file and shows what an import of it would do. */
async function openImport(target: Target): Promise<void> {
    const chosen = await askForFile();
    if (chosen) {
        const state: ImportState = { file: chosen.path, ...target, known: {}, columns: {} };
        setTabSubject(openTab("import", "Import", state), nameOfPath(chosen.path));
    }
}

/** Into a table, or into a new one beside the others. */
export const importInto = (connection: SavedConnection, database: string | undefined, table?: Pick<ObjectName, "schema" | "name">): void =>
    void openImport({ connection: connection.id, database, ...(table && { schema: table.schema, table: table.name }) });

/** Into the given database, or into one that the user chooses where there are several. */
export function importFile(place?: { connection: SavedConnection; database: string | undefined }): void {
    const { connections } = useConnectionStore.getState();
    const only = connections.length === 1 ? connections[0] : undefined;
    void openImport(place ? { connection: place.connection.id, database: place.database } : { connection: only?.id });
}
