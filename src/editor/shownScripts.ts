import type { MenuEntries } from "../pieces/menus.tsx";
import { mayTakeKeys } from "../workspace/focus.ts";
import { offerMenu } from "./editorMenu.ts";
import { borrowEditor, giveBackEditor } from "./editorPool.ts";
import { monaco, type CodeEditor, type Model } from "./monaco.ts";

const VIEWS_KEY = "pelquin-script-views";

/** Where each tab's script was left, its cursors and how far it was scrolled. A reload of the window keeps it. */
const views = new Map(JSON.parse(sessionStorage.getItem(VIEWS_KEY) ?? "[]") as [tabId: string, view: monaco.editor.ICodeEditorViewState][]);
/** Scripts that were shown last; those of closed tabs are among them, which may be reopened. */
const mostViews = 200;
const editors = new Map<string, CodeEditor>();
const listeners = new Set<(tabId: string) => void>();

const tell = (tabId: string): void => listeners.forEach((listener) => listener(tabId));

function keepView(tabId: string, editor: CodeEditor): void {
    const view = editor.saveViewState();
    if (view) {
        // The latest last.
        views.delete(tabId);
        views.set(tabId, view);
        [...views.keys()].slice(0, -mostViews).forEach((old) => views.delete(old));
    }
}

addEventListener("pagehide", () => {
    editors.forEach((editor, tabId) => keepView(tabId, editor));
    sessionStorage.setItem(VIEWS_KEY, JSON.stringify([...views]));
});

/** The editor that shows the tab's script; none while the tab is hidden. */
export const editorOf = (tabId: string): CodeEditor | undefined => editors.get(tabId);

/** Whether a script of the language is on the screen. */
export const isLanguageShown = (languageId: string): boolean =>
    [...editors.values()].some((editor) => editor.getModel()?.getLanguageId() === languageId);

/** Hears of every script that is shown or hidden, and of every move of its cursor. Returns what stops the listening. */
export function onScriptView(listener: (tabId: string) => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
}

/** Shows a tab's script in the given element until the returned function is called. `menu` stands behind cut, copy and paste. */
export function showScript(host: HTMLElement, tabId: string, model: Model, menu: () => MenuEntries): () => void {
    const editor = borrowEditor(host, { ariaLabel: "Script" });
    editor.setModel(model);
    editor.restoreViewState(views.get(tabId) ?? null);
    editor.layout();
    // A text may come long after its tab.
    if (mayTakeKeys(host)) {
        editor.focus();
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

/** In UTF-16 units of the tab's text; nothing while the tab is hidden. */
export interface ScriptSelection {
    /** Equal to `end` when nothing is selected. */
    start: number;
    end: number;
    cursor: number;
}

export function selectionOf(tabId: string): ScriptSelection | undefined {
    const editor = editors.get(tabId);
    const model = editor?.getModel();
    const selection = editor?.getSelection();
    return model && selection
        ? {
              start: model.getOffsetAt(selection.getStartPosition()),
              end: model.getOffsetAt(selection.getEndPosition()),
              cursor: model.getOffsetAt(selection.getPosition()),
          }
        : undefined;
}

/** Selects a part of the tab's text, brings it into view and gives it the keys. With one place it puts the cursor there. */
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
