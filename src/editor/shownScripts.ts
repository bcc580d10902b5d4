import type { MenuEntries } from "../pieces/menus.tsx";
import { mayTakeKeys, takeLostText } from "../workspace/focus.ts";
import { offerMenu } from "./editorMenu.ts";
import { borrowEditor, giveBackEditor } from "./editorPool.ts";
import { monaco, type CodeEditor, type Model } from "./monaco.ts";

const VIEWS_KEY = "pelquin-script-views";

/** The last cursors and scroll position of each tab's script. They survive a reload of the window. */
const views = new Map(JSON.parse(sessionStorage.getItem(VIEWS_KEY) ?? "[]") as [tabId: string, view: monaco.editor.ICodeEditorViewState][]);
/** The number of recent scripts, including those of closed tabs, which may be reopened. */
const mostViews = 200;
const editors = new Map<string, CodeEditor>();
const listeners = new Set<(tabId: string) => void>();

const tell = (tabId: string): void => listeners.forEach((listener) => listener(tabId));

function keepView(tabId: string, editor: CodeEditor): void {
    const view = editor.saveViewState();
    if (view) {
        // The most recent one is last.
        views.delete(tabId);
        views.set(tabId, view);
        [...views.keys()].slice(0, -mostViews).forEach((old) => views.delete(old));
    }
}

addEventListener("pagehide", () => {
    editors.forEach((editor, tabId) => keepView(tabId, editor));
    sessionStorage.setItem(VIEWS_KEY, JSON.stringify([...views]));
});

/** Returns the editor that shows the tab's script, or undefined while the tab is hidden. */
export const editorOf = (tabId: string): CodeEditor | undefined => editors.get(tabId);

/** Whether a script in this language is visible. */
export const isLanguageShown = (languageId: string): boolean =>
    [...editors.values()].some((editor) => editor.getModel()?.getLanguageId() === languageId);

/** Calls the listener whenever a script is shown or hidden, or its cursor moves. Returns a function that stops this. */
export function onScriptView(listener: (tabId: string) => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
}

/** Shows a tab's script in the element until the returned function is called. The entries of `menu` follow cut, copy and paste. */
export function showScript(host: HTMLElement, tabId: string, model: Model, menu: () => MenuEntries): () => void {
    const editor = borrowEditor(host, { ariaLabel: "Script" });
    editor.setModel(model);
    editor.restoreViewState(views.get(tabId) ?? null);
    editor.layout();
    // The text may arrive long after its tab was opened.
    if (mayTakeKeys(host)) {
        editor.focus();
        for (const letter of takeLostText()) {
            editor.trigger("keyboard", "type", { text: letter });
        }
    }
    editors.set(tabId, editor);
    const offering = offerMenu(editor, menu);
    const moving = editor.onDidChangeCursorSelection(() => tell(tabId));
    tell(tabId);
    return () => {
        keepView(tabId, editor);
        moving.dispose();
        offering.dispose();
        editors.delete(tabId);
        tell(tabId);
        giveBackEditor(editor);
    };
}

/** In UTF-16 units of the tab's text. */
export interface ScriptSelection {
    /** Equal to `end` if nothing is selected. */
    start: number;
    end: number;
    cursor: number;
    /** Whether other parts are selected, too. */
    isOneOfSeveral: boolean;
}

export function selectionOf(tabId: string): ScriptSelection | undefined {
    const editor = editors.get(tabId);
    const model = editor?.getModel();
    const all = editor?.getSelections() ?? [];
    const marked = all.filter((selection) => !selection.isEmpty());
    const selection = marked[0] ?? all[0];
    return model && selection
        ? {
              start: model.getOffsetAt(selection.getStartPosition()),
              end: model.getOffsetAt(selection.getEndPosition()),
              cursor: model.getOffsetAt(selection.getPosition()),
              isOneOfSeveral: marked.length > 1,
          }
        : undefined;
}

/** Selects a part of the tab's text, scrolls to it and focuses it. Without `end`, it only moves the cursor. */
export function goToPart(tabId: string, start: number, end = start): void {
    const editor = editors.get(tabId);
    const model = editor?.getModel();
    if (editor && model) {
        const range = monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end));
        editor.setSelection(range);
        editor.revealRangeInCenterIfOutsideViewport(range);
        editor.focus();
    }
}
