import type { Span } from "../../../language/reader/index.ts";
import { monaco, type CodeEditor, type Model } from "../monaco.ts";
import { editorOf, onScriptView } from "../shownScripts.ts";

/** In milliseconds. The mark doesn't follow every step of a moving cursor. A long text takes time to send. */
const pauseAfterMove = 100;
const pauseInLongText = 500;
/** In UTF-16 units. */
const longText = 1_000_000;

/** Whether other text shares the first or the last line of a range. */
function isShared(model: Model, { startLineNumber, startColumn, endLineNumber, endColumn }: monaco.Range): boolean {
    const before = model.getLineContent(startLineNumber).slice(0, startColumn - 1);
    const behind = model.getLineContent(endLineNumber).slice(endColumn - 1);
    return /\S/.test(before) || /[^\s;]/.test(behind);
}

/** Marks the statement at the cursor, which would run alone. There is no mark if something is selected. */
export function markMeantStatement(languageId: string, statementAt: (model: Model, offset: number) => Promise<Span | null>): void {
    const marks = new WeakMap<CodeEditor, monaco.editor.IEditorDecorationsCollection>();
    let waiting: ReturnType<typeof setTimeout> | undefined;

    async function mark(tabId: string): Promise<void> {
        const editor = editorOf(tabId);
        const model = editor?.getModel();
        const asked = editor?.getSelection();
        if (!editor || !model || !asked) {
            return;
        }
        const version = model.getVersionId();
        const isMeant = asked.isEmpty() && model.getLanguageId() === languageId;
        const span = isMeant ? await statementAt(model, model.getOffsetAt(asked.getPosition())).catch(() => null) : null;
        if (editor.getModel() !== model || model.getVersionId() !== version || !editor.getSelection()?.equalsSelection(asked)) {
            return;
        }
        const shown = marks.get(editor) ?? editor.createDecorationsCollection();
        marks.set(editor, shown);
        const range = span && monaco.Range.fromPositions(model.getPositionAt(span.start), model.getPositionAt(span.end));
        const options = { isWholeLine: true, marginClassName: "meant-margin" };
        shown.set(range ? [{ range, options }, ...(isShared(model, range) ? [{ range, options: { className: "meant-part" } }] : [])] : []);
    }

    onScriptView((tabId) => {
        clearTimeout(waiting);
        const isLong = (editorOf(tabId)?.getModel()?.getValueLength() ?? 0) > longText;
        waiting = setTimeout(() => void mark(tabId), isLong ? pauseInLongText : pauseAfterMove);
    });
}
