/*
 * Connects the table designer to the workspace's tabs: its signs, its commands, the question
 * before closing and its page. The design itself lives in the design store under the tab's id,
 * while the tab's state only says which table and section are shown. The commands that change a
 * design apply only while it is open and not being saved, so their code can rely on finding it.
 * Text in an open field isn't part of the draft until finishField takes it over, so closing and
 * refreshing do that first and stop if it fails.
 */
import { lazy } from "react";
import { connectionOf, useConnection } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { setTabState, titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { TabKind, TabSigns } from "../tabs/tabKind.ts";
import { openTableTab } from "../tables/openTableTab.ts";
import { changeCount } from "./designDraft.ts";
import { restoreDesignerState, type DesignerState } from "./designerState.ts";
import { changeDesign, designIn, edit, freshDraft, isChanged, refreshDesign, step, useDesigns } from "./designStore.ts";
import { addEntry } from "./editing.ts";
import { finishField } from "./openField.ts";
import { openAsScript, saveDesign } from "./saveDesign.tsx";
import { sections, type SectionId } from "./sections.ts";

/**
 * The page's code is loaded when a designer tab is first rendered. Signs, commands and closing
 * work without it.
 */
const DesignerPage = lazy(() => import("./DesignerPage.tsx"));

function useDesignerSigns(id: string, { connection }: DesignerState): TabSigns {
    const on = useConnection(connection);
    const open = useDesigns(({ tabs }) => tabs.get(id));
    const design = open?.is === "open" ? open.design : undefined;
    // The first match wins: a running change hides an earlier refusal, and a refusal hides the
    // mark for unsaved changes.
    const mark = design?.saving ? "running" : design?.refusal ? "failed" : design && isChanged(design) ? "changed" : undefined;
    return { engine: on?.engine, place: on?.name ?? "its connection is gone", isConnected: design !== undefined, mark };
}

/**
 * Resolves to true if the tab may close. Nothing is asked if there is no open design or nothing
 * has changed.
 */
async function mayCloseDesigner(id: string, { connection }: DesignerState): Promise<boolean> {
    const design = designIn(id);
    if (!design || !finishField(id)) {
        // Two cases end here: without a design the tab may close, but with a field that can't be
        // finished it must stay.
        return design === undefined;
    }
    if (design.saving) {
        tell("The table is being changed. Cancel that first, or wait until it has finished.");
        return false;
    }
    // The design is read again because finishing the field may just have added a change to it.
    if (!isChanged(designIn(id)!)) {
        return true;
    }
    const tab = useWorkspaceStore.getState().getTab(id);
    const { draft } = designIn(id)!;
    // An existing table is called by its name in the database, even if the draft renames it. A new
    // one may have no name yet, so the button falls back to "it".
    const name = draft.before?.name ?? draft.name;
    const choice = await ask({
        title: `Close ${tab ? titleOf(tab) : "the design"}?`,
        text: `Not saved: ${draft.before ? `${counted(changeCount(draft), "change")} to ${name}` : "a new table"}. Your design is restored when you reopen the tab.`,
        stay: "Stay",
        choices: [
            { id: "close", label: "Close without saving" },
            ...(connectionOf(connection)?.readOnly
                ? []
                : [{ id: "save" as const, label: `${draft.before ? "Change" : "Create"} ${name || "it"}…`, kind: "next" as const }]),
        ],
    });
    // After "save", the tab closes only if saveDesign reports success. Any answer other than these
    // two keeps it open.
    return choice === "close" || (choice === "save" && saveDesign(id));
}

/**
 * This also guards the "designIn(id)!" in the commands below, which would fail without a design.
 */
const isOpen = (id: string): boolean => designIn(id) !== undefined && !designIn(id)!.saving;

/**
 * Builds the command that adds a row to one section. The tab switches to that section, because
 * addEntry opens a cell in it.
 */
const adding = (section: SectionId) => ({
    label: sections[section].adds,
    applies: isOpen,
    run(id: string, state: DesignerState) {
        setTabState(id, { ...state, section });
        addEntry(id, section);
    },
});

/**
 * Finishing the field first puts its text into the draft that "Restore them" brings back.
 */
function undoAll(id: string): void {
    finishField(id);
    const { draft, read } = designIn(id)!;
    // The fresh draft is set with edit, as any other change is, so the undo command can take it
    // back too.
    edit(id, freshDraft(read, draft.schema));
    changeDesign(id, { showsFields: false, field: undefined });
    // The message can outlast the tab, so the action checks that the design still exists.
    tell("All changes undone.", { action: { label: "Restore them", run: () => designIn(id) && edit(id, draft) } });
}

/** Focused fields need these keys for their own text. */
const outsideFields = ".designer-page :focus:not(input, textarea)";

export const designerTab: TabKind<DesignerState> = {
    name: "Table",
    icon: "design",
    // The designer is opened from the object tree or from a table's rows.
    beginnings: [],
    restore: restoreDesignerState,
    useSigns: useDesignerSigns,
    commands: {
        saveDesign: {
            label: "Change the table as designed",
            keys: ["Ctrl+S"],
            // The text of a cell that is being edited isn't among the changes yet.
            applies: (id, { connection }) => isOpen(id) && connectionOf(connection)?.readOnly !== true,
            run: (id) => void saveDesign(id),
        },
        undoChange: {
            label: "Undo the last change of the design",
            keys: ["Ctrl+Z"],
            keysIn: outsideFields,
            repeats: true,
            applies: (id) => isOpen(id) && designIn(id)!.past.length > 0,
            run: (id) => step(id, "past"),
        },
        redoChange: {
            label: "Redo the undone change",
            keys: ["Ctrl+Y", "Ctrl+Shift+Z"],
            keysIn: outsideFields,
            repeats: true,
            applies: (id) => isOpen(id) && designIn(id)!.future.length > 0,
            run: (id) => step(id, "future"),
        },
        scriptDesign: {
            label: "Open its statements as a script",
            // Without a plan the count is 0. As isOpen isn't asked, the script can also be opened
            // while the table is being changed.
            applies: (id) => (designIn(id)?.plan?.steps.length ?? 0) > 0,
            run: openAsScript,
        },
        undoAll: { label: "Undo all changes", applies: (id) => isOpen(id) && isChanged(designIn(id)!), run: undoAll },
        addColumn: adding("columns"),
        addKey: adding("keys"),
        addIndex: adding("indexes"),
        addCheck: adding("checks"),
        nameTable: {
            label: "Change the table's name or comment",
            applies: (id) => isOpen(id) && designIn(id)!.draft.before !== undefined,
            run: (id) => changeDesign(id, { showsFields: true }),
        },
        refreshDesign: {
            label: "Refresh the table",
            keys: ["F5"],
            // A table that hasn't been created yet can't be read again.
            applies: (id) => isOpen(id) && designIn(id)!.draft.before !== undefined,
            run: (id) => void (finishField(id) && refreshDesign(id)),
        },
        showRows: {
            label: "Show the table's rows",
            // The name in the tab's state stays empty until a new table is saved, so there are no
            // rows to show.
            applies: (_, { name }) => name !== "",
            run(_, { connection, database, schema, name }) {
                const on = connectionOf(connection);
                if (on) {
                    openTableTab({ connection: on, database }, { schema, name });
                }
            },
        },
    },
    mayClose: mayCloseDesigner,
    render: (props) => <DesignerPage {...props} />,
};
