/*
 * Opens tabs for a table, showing either its rows or a script template. For rows, it looks through
 * the workspace's tabs and activates a match, or opens a tab whose state names the table. For
 * scripts, a menu entry requests the text from the backend and puts it into a new tab in the
 * engine's language.
 */
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import type { ScriptKind, TablePlace } from "../../backend/table-explorer/requests.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { tell } from "../pieces/toasts.tsx";
import { activateTab, openTab, setTabSubject, useWorkspaceStore, writeTabText } from "../stores/workspaceStore.ts";
import { opensLater } from "../workspace/openLater.ts";
import { tableRequests } from "./tableRequests.ts";
import type { TableState } from "./tableState.ts";

/**
 * Shows the rows of a table or view, in its existing tab if there is one. With `waits`, no rows are read until the user has set a filter.
 */
export function openTableTab(
    { connection, database }: DatabasePlace,
    { schema, name }: Pick<ObjectName, "schema" | "name">,
    waits = false,
): void {
    const open = useWorkspaceStore.getState().tabs.find(({ kind, state }) => {
        const other = (state ?? {}) as Partial<TableState>;
        const isSame = other.connection === connection.id && other.database === database && other.schema === schema && other.name === name;
        // A tab that has moved on to another step, such as `at` 2, doesn't match even if its names
        // do. A missing `at` counts as 0.
        return kind === "table" && isSame && (other.at ?? 0) === 0;
    });
    // Activating a tab leaves its state as it is, so `waits` needs a new tab even if one matches.
    if (open && !waits) {
        activateTab(open.id);
        return;
    }
    const state: TableState = {
        connection: connection.id,
        ...(database !== undefined && { database }),
        schema,
        name,
        tree: [],
        at: 0,
        ...(waits && { waits }),
    };
    setTabSubject(openTab("table", "Table", state), name);
}

/**
 * The order of the keys is the order of the menu entries.
 */
const scripts: Record<ScriptKind, string> = {
    select: "SELECT",
    insert: "INSERT",
    update: "UPDATE",
    delete: "DELETE",
    create: "CREATE",
};

async function openTableScript(engine: EngineId, place: TablePlace, kind: ScriptKind): Promise<void> {
    // This session is only used for the script.
    const asker = `script-${crypto.randomUUID()}`;
    const openNow = opensLater();
    try {
        const text = await tableRequests.script(asker, place, kind);
        const { connection, database } = place;
        // The tab is opened only once the text has arrived, so a failed request leaves no empty
        // tab behind.
        openNow(() => {
            const tab = openTab("script", "Script", { language: engines[engine].language, connection, database });
            writeTabText(tab, () => text);
            return tab;
        });
    } catch (error) {
        tell((error as Error).message, { failed: true });
    } finally {
        // Runs after failures too, and isn't awaited, so the script doesn't wait for it.
        void tableRequests.end(asker);
    }
}

/** Menu entries for script templates of a table. */
export const scriptEntries = (engine: EngineId, place: TablePlace, isTable: boolean): MenuEntries =>
    Object.entries(scripts)
        .filter(([kind]) => isTable || kind === "select" || kind === "create")
        .map(([kind, label]) => ({ label, run: () => void openTableScript(engine, place, kind as ScriptKind) }));
