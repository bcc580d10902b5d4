import { monaco } from "./monaco.ts";
import { editorOf } from "./shownScripts.ts";

/** Goes to the next error behind the cursor, or with -1 to the one before it, and shows what it says. */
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
