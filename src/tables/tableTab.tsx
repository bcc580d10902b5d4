/*
 * Defines how a table tab behaves in the workspace: restoring its stored state, the signs it
 * shows, its commands and what happens when it closes. The commands that work on rows look up the
 * model in front for the tab's current state. Their `applies` checks that this model exists, and
 * `run` relies on that check with its non-null assertions. Going back and forward depends only on
 * the tree of steps in the state. Closing first waits for running saves, then counts what is still
 * unsaved, and asks only if something is.
 */
import { lazy } from "react";
import { connectionOf, useConnection } from "../connections/connectionStore.ts";
import { changesEnded, isSaving } from "../grid/saves.ts";
import { mapOf, toggleMap } from "../map/shapeMap.ts";
import { ask } from "../pieces/questions.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { openDesigner } from "../table-designer/openDesigner.ts";
import type { TabKind, TabSigns } from "../tabs/tabKind.ts";
import { navigationOf } from "./navigation.ts";
import { modelInFront, modelsOf, refreshTable, useIsTabConnected, useTableMark, waitingRows } from "./openTables.ts";
import { saveChanges, undoAll } from "./pendingChanges.ts";
import { useReferenceChoice } from "./referenceChoice.ts";
import { choosableReference, followReference, mayFollow } from "./references.ts";
import { nextStep, restoreTableState, stepOf, type TableState } from "./tableState.ts";

function useTableSigns(id: string, { connection }: TableState): TabSigns {
    const on = useConnection(connection);
    const mark = useTableMark(id);
    const isConnected = useIsTabConnected(id);
    // A tab can outlive its connection. It then has no engine, and the text takes the place of the
    // connection's name.
    return { engine: on?.engine, place: on?.name ?? "its connection is gone", isConnected, mark };
}

async function mayCloseTable(id: string, state: TableState): Promise<boolean> {
    const model = modelInFront(id, state);
    // Until then, it isn't clear which rows are unsaved.
    await Promise.all(modelsOf(id).map(changesEnded));
    // Counted only after the saves have ended, so rows that they have just stored no longer lead
    // to a question.
    const count = waitingRows(id);
    if (count === 0) {
        return true;
    }
    const tab = useWorkspaceStore.getState().getTab(id);
    // Saving from here covers only the model in front, so it is offered only if that model holds
    // every waiting row. With 3 waiting rows, 2 of them here, the user can only stay or close
    // without saving.
    const isInFront = model?.changes.rows.size === count;
    const choice = await ask({
        title: `Close ${tab ? titleOf(tab) : "the table"}?`,
        text: `Not saved: ${counted(count, "changed row")}. Your changes will still be there when you reopen the tab.`,
        stay: "Stay",
        choices: [
            { id: "close", label: "Close without saving" },
            ...(isInFront ? [{ id: "save" as const, label: `Save ${counted(count)} and close`, kind: "next" as const }] : []),
        ],
    });
    // After "save", the result of saveChanges decides whether the tab closes. Any answer other
    // than the two choices keeps it open.
    return choice === "close" || (choice === "save" && model !== undefined && saveChanges(id, model));
}

/** The current table's location, for the designer. Undefined for a view. */
function designable(id: string, state: TableState): Parameters<typeof openDesigner> | undefined {
    const model = modelInFront(id, state);
    const connection = connectionOf(state.connection);
    // A view is recognized by the word "view" in the reason for its missing key, so this check
    // depends on the wording of that reason.
    return model && connection && !model.shape.whyNoKey?.includes("view")
        ? [{ connection, database: state.database }, model.place]
        : undefined;
}

/**
 * The page's module is requested when a table tab first renders.
 */
const TablePage = lazy(() => import("./TablePage.tsx"));

export const tableTab: TabKind<TableState> = {
    name: "Table",
    icon: "table",
    // Table tabs are opened from the object tree.
    beginnings: [],
    restore: restoreTableState,
    useSigns: useTableSigns,
    commands: {
        saveRows: {
            label: "Save the changed rows",
            keys: ["Ctrl+S"],
            applies(id, state) {
                const model = modelInFront(id, state);
                // Available even without changes, since text in an open cell isn't one of them yet.
                return model !== undefined;
            },
            run: (id, state) => void saveChanges(id, modelInFront(id, state)!),
        },
        undoAll: {
            label: "Undo all changes",
            applies(id, state) {
                const model = modelInFront(id, state);
                // While whyLocked is set, the outcome of the last save is unknown. The changes are
                // still needed then, because saving them again is what settles it.
                return model !== undefined && model.changes.rows.size > 0 && !isSaving(model) && model.source.whyLocked === undefined;
            },
            run: (id, state) => undoAll(modelInFront(id, state)!),
        },
        refreshRows: {
            label: "Refresh the rows",
            keys: ["F5"],
            applies: (id, state) => modelInFront(id, state) !== undefined,
            run: (id, state) => void refreshTable(id, state),
        },
        whereRows: {
            label: "Filter by a condition in SQL",
            keys: ["Ctrl+Shift+F"],
            applies: (id, state) => modelInFront(id, state) !== undefined,
            run: (id, state) => modelInFront(id, state)!.toggleWhere(),
        },
        showMap: {
            label: "Show or hide the map of shapes",
            applies(id, state) {
                const model = modelInFront(id, state);
                return model !== undefined && mapOf(model).columns.length > 0;
            },
            run: (id, state) => toggleMap(modelInFront(id, state)!),
        },
        followReference: {
            label: "Go to the row that the value refers to",
            keys: ["F12"],
            applies: (id, state) => mayFollow(modelInFront(id, state)),
            run: (id, state) => void followReference(id, modelInFront(id, state)!),
        },
        chooseReference: {
            label: "Choose the row that the value should refer to",
            keys: ["Shift+F12"],
            applies: (id, state) => choosableReference(modelInFront(id, state)) !== undefined,
            run: (id, state) => useReferenceChoice.setState({ tab: id, model: modelInFront(id, state)! }),
        },
        designTable: {
            label: "Design the table",
            applies: (id, state) => designable(id, state) !== undefined,
            run: (id, state) => openDesigner(...designable(id, state)!),
        },
        stepBack: {
            label: "Back to the previous table",
            keys: ["Alt+ArrowLeft"],
            // Compared with undefined because 0 is a valid parent: the index of the root.
            applies: (_, state) => stepOf(state).parent !== undefined,
            run: (id) => navigationOf(id).back(),
        },
        stepForward: {
            label: "Forward to the next table",
            keys: ["Alt+ArrowRight"],
            // A step can have several children, and the one with the highest index counts. If
            // steps 1 and 3 were both reached from step 0, forward leads from 0 to 3.
            applies: (_, state) => nextStep(state) !== undefined,
            run: (id) => navigationOf(id).forward(),
        },
    },
    mayClose: mayCloseTable,
    render: (props) => <TablePage {...props} />,
};
