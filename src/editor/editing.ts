import { askValues } from "../pieces/questions.tsx";
import { changeBetween } from "../stores/textChange.ts";
import { setTabState, useWorkspaceStore, writeTabText } from "../stores/workspaceStore.ts";
import type { LanguageId } from "./languages.ts";
import { monaco } from "./monaco.ts";
import { edit } from "./replay.ts";
import { modelOpened, openModelOf } from "./scriptModels.ts";
import { editorOf, selectionOf, type ScriptSelection } from "./shownScripts.ts";

/** A script at one moment. */
export interface ScriptNow {
    text: string;
    /** Undefined while the tab is hidden. */
    selection: ScriptSelection | undefined;
}

/** Returns undefined if the tab's text isn't in the editor. */
export function scriptNow(tabId: string): ScriptNow | undefined {
    const model = openModelOf(tabId);
    return model && { text: model.getValue(), selection: selectionOf(tabId) };
}

/** Moves to the next error after the cursor (or the previous one with -1) and shows its message. */
export function goToError(tabId: string, step: 1 | -1): void {
    const editor = editorOf(tabId);
    const model = editor?.getModel();
    const from = editor?.getPosition();
    if (!editor || !model || !from) {
        return;
    }
    const starts = monaco.editor
        .getModelMarkers({ resource: model.uri })
        .map(({ startLineNumber, startColumn }) => new monaco.Position(startLineNumber, startColumn))
        .toSorted((one, other) => monaco.Position.compare(one, other) * step);
    const target = starts.find((start) => monaco.Position.compare(start, from) * step > 0) ?? starts[0];
    if (target) {
        editor.focus();
        editor.setPosition(target);
        editor.revealPositionInCenterIfOutsideViewport(target);
        editor.trigger("errors", "editor.action.showHover", { focus: "noAutoFocus" });
    }
}

/** Runs one of the editor's own actions in the tab's script, and moves the focus there. */
export function act(tabId: string, action: string): void {
    const editor = editorOf(tabId);
    editor?.focus();
    editor?.trigger("command", action, undefined);
}

/** Asks for a line, or a line and a column: "12" or "12:5". */
export async function goToLine(tabId: string): Promise<void> {
    const lines = openModelOf(tabId)?.getLineCount() ?? 1;
    const answer = await askValues({
        title: "Go to which line?",
        fields: [{ name: "line", label: "Line", placeholder: `1 to ${lines.toLocaleString("en")}` }],
        stay: "Cancel",
        next: "Go there",
    });
    const [line, column = 1] = (answer?.get("line")?.match(/\d+/g) ?? []).map(Number);
    const editor = editorOf(tabId);
    if (line !== undefined && editor) {
        const position = editor.getModel()!.validatePosition({ lineNumber: line, column });
        editor.setPosition(position);
        editor.revealPositionInCenterIfOutsideViewport(position);
        editor.focus();
    }
}

/** Changes the language of the tab's script. */
export function setLanguage(tabId: string, language: LanguageId): void {
    setTabState(tabId, { ...(useWorkspaceStore.getState().getTab(tabId)?.state as object), language });
    editorOf(tabId)?.focus();
}

/** Replaces the tab's script. One undo restores the old text. */
export function replaceText(tabId: string, text: string): void {
    const model = openModelOf(tabId);
    if (!model) {
        writeTabText(tabId, () => text);
        // The editor may already have loaded the text, but only show it now.
        modelOpened(tabId).then(
            () => openModelOf(tabId) && replaceText(tabId, text),
            () => {},
        );
        return;
    }
    const { from, to, text: instead } = changeBetween(model.getValue(), text.replaceAll("\n", model.getEOL()));
    if (from < to || instead !== "") {
        model.pushStackElement();
        edit(model, [{ at: from, removed: to - from, text: instead }], editorOf(tabId)?.getSelections() ?? undefined);
        model.pushStackElement();
    }
}
