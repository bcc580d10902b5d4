import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { loadObjects } from "../metaInfo/metaInfoStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { openTab, renameTab, writeTabText } from "../stores/workspaceStore.ts";

/** So many rows are a first look. */
const firstRows = 1000;

const firstLook: Record<EngineId, (path: string) => string> = {
    mssql: (path) => `SELECT TOP (${firstRows}) *\nFROM ${path};`,
    mysql: (path) => `SELECT *\nFROM ${path}\nLIMIT ${firstRows};`,
    oracle: (path) => `SELECT *\nFROM ${path}\nFETCH FIRST ${firstRows} ROWS ONLY;`,
    pgsql: (path) => `SELECT *\nFROM ${path}\nLIMIT ${firstRows};`,
    sqlite: (path) => `SELECT *\nFROM ${path}\nLIMIT ${firstRows};`,
};

interface Place {
    connection: SavedConnection;
    database: string | undefined;
}

function openScript({ connection, database }: Place, text: string, more: object = {}): string {
    const id = openTab("script", "Script", { language: engines[connection.engine].language, connection: connection.id, database, ...more });
    writeTabText(id, () => text);
    return id;
}

/** Shows the first rows of a table or view, by a query that can be changed. */
export function openRows(place: Place, { schema, name }: ObjectName): void {
    openScript(place, firstLook[place.connection.engine](pathInSql(place.connection.engine, schema, name)), { runsAtOnce: true });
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
