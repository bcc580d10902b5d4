/*
 * Describes the tab that shows a storage table's entities: how its state is restored, which signs
 * and commands it has, and what is asked before it closes. The commands and the closing check hold
 * no model themselves but look it up by the tab's id at each call. That lookup can give undefined,
 * so each command's `applies` tests for a model, and `run` relies on that test having passed.
 */
import { lazy } from "react";
import { addRow } from "../../grid/editing.ts";
import { changesEnded, isSaving } from "../../grid/saves.ts";
import { ask } from "../../pieces/questions.tsx";
import { useStorageAccount } from "../storageAccounts.ts";
import type { TabKind } from "../../tabs/tabKind.ts";
import { focusContent } from "../../workspace/focus.ts";
import { exportEntities, importEntities } from "./importEntities.tsx";
import { entitiesCounted } from "./entityRequests.ts";
import { restoreEntityState, type EntityState } from "./entityState.ts";
import { entitiesOf, useEntityMark } from "./openEntities.ts";
import { saveEntities, undoAll } from "./pendingEntities.ts";

async function mayCloseEntities(id: string, { table }: EntityState): Promise<boolean> {
    const model = entitiesOf(id);
    if (model) {
        // Until then, it isn't clear what is unsaved.
        await changesEnded(model);
    }
    // Without a model nothing can be unsaved, so the tab closes without a question. Past this
    // check a model must exist, which `model!` below relies on.
    const count = model?.changes.rows.size ?? 0;
    if (count === 0) {
        return true;
    }
    const choice = await ask({
        title: `Close ${table}?`,
        text: `Not saved: ${entitiesCounted(count)}. Your changes will still be there when you reopen the tab.`,
        stay: "Stay",
        choices: [
            { id: "close", label: "Close without saving" },
            { id: "save", label: `Save ${entitiesCounted(count)} and close`, kind: "next" },
        ],
    });
    // Saving closes the tab only if `saveEntities` results in true. Any answer other than these
    // two keeps it open.
    return choice === "close" || (choice === "save" && saveEntities(model!));
}

/**
 * The page's module is loaded when the tab is first rendered, so a Suspense boundary has to
 * surround it.
 */
const EntitiesPage = lazy(() => import("./EntitiesPage.tsx"));

export const entitiesTab: TabKind<EntityState> = {
    name: "Entities",
    icon: "table",
    // Opened from a table in a storage account.
    beginnings: [],
    restore: restoreEntityState,
    // An account that is no longer known leaves the tab usable as a sign: it shows a text in place
    // of the name and counts as not connected.
    useSigns(id, { account }) {
        const known = useStorageAccount(account);
        const mark = useEntityMark(id);
        return { engine: "azure", place: known?.name ?? "its account is gone", isConnected: known !== undefined, mark };
    },
    commands: {
        saveRows: {
            label: "Save the changed entities",
            keys: ["Ctrl+S"],
            // Available even without changes, since text in an open cell isn't one of them yet.
            applies: (id) => entitiesOf(id) !== undefined,
            run: (id) => void saveEntities(entitiesOf(id)!),
        },
        undoAll: {
            label: "Undo all changes",
            // Not offered during a save, so that changes aren't undone while they are being
            // written.
            applies(id) {
                const model = entitiesOf(id);
                return model !== undefined && model.changes.rows.size > 0 && !isSaving(model);
            },
            run: (id) => undoAll(entitiesOf(id)!),
        },
        refreshRows: {
            label: "Refresh the entities",
            keys: ["F5"],
            applies: (id) => entitiesOf(id) !== undefined,
            run: (id) => void entitiesOf(id)!.refresh(),
        },
        whereRows: {
            label: "Filter in the service's own syntax",
            keys: ["Ctrl+Shift+F"],
            applies: (id) => entitiesOf(id) !== undefined,
            run: (id) => entitiesOf(id)!.toggleWhere(),
        },
        addEntity: {
            label: "Add an entity",
            // The model sets `hasBegun` when its first read puts its rows, so no row can be added
            // before that. Without a model, the comparison with true gives false.
            applies: (id) => entitiesOf(id)?.hasBegun === true,
            run(id) {
                addRow(entitiesOf(id)!);
                focusContent();
            },
        },
        importEntities: {
            label: "Import entities from a CSV file",
            applies: (id) => entitiesOf(id) !== undefined,
            run: (id) => void importEntities(entitiesOf(id)!),
        },
        exportEntities: {
            label: "Export all matching entities as CSV",
            applies: (id) => entitiesOf(id) !== undefined,
            run: (id) => void exportEntities(entitiesOf(id)!),
        },
    },
    mayClose: mayCloseEntities,
    render: (props) => <EntitiesPage {...props} />,
};
