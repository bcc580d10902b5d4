/*
 * Opens the window's own menu when an editor asks for a context menu, by mouse or keyboard. The
 * caret and the focus are settled first, because the clipboard entries act on what is focused and
 * selected. The caller's entries are requested anew at each opening and follow the clipboard
 * entries.
 */
import { clipboardText } from "../pieces/clipboardText.ts";
import { openMenu, type MenuEntries, type MenuItem } from "../pieces/menus.tsx";
import { shownKeys } from "../workspace/keys.ts";
import { monaco, type CodeEditor } from "./monaco.ts";

const rightButton = 2;

async function paste(editor: CodeEditor): Promise<void> {
    const text = await clipboardText();
    if (text !== undefined) {
        // Goes through the editor's own paste command, so the text replaces the selection like a
        // normal paste. If the clipboard gave no text, nothing changes.
        editor.trigger("menu", "paste", { text, pasteOnNewLine: false, multicursorText: null });
    }
}

const item = (label: string, keys: string, run: () => void): MenuItem => ({ label, keys: shownKeys(keys), run });

/** Returns the entries for the clipboard. Only an editable text has cut and paste. */
function clipboardEntries(editor: CodeEditor): MenuEntries {
    const mayChange = !editor.getOption(monaco.editor.EditorOption.readOnly);
    return [
        mayChange && item("Cut", "Ctrl+X", () => document.execCommand("cut")),
        item("Copy", "Ctrl+C", () => document.execCommand("copy")),
        mayChange && item("Paste", "Ctrl+V", () => void paste(editor)),
        item("Select all", "Ctrl+A", () => editor.setSelection(editor.getModel()!.getFullModelRange())),
    ];
}

/** Replaces the editor's context menu with Pelquin's own. */
export function offerMenu(editor: CodeEditor, entries: () => MenuEntries): monaco.IDisposable {
    return editor.onContextMenu(({ event, target }) => {
        const { browserEvent } = event;
        const domNode = editor.getDomNode()!;
        const isByMouse = browserEvent.button === rightButton;
        // A right click inside a selection keeps it, so that it can be cut or copied. Elsewhere
        // the caret moves to the click first.
        const isInSelection = target.position && editor.getSelections()?.some((selection) => selection.containsPosition(target.position!));
        if (isByMouse && target.position && !isInSelection) {
            editor.setPosition(target.position);
        }
        editor.focus();
        // Opened by keyboard, the menu goes just below the caret: with the editor at top 100 and a
        // caret 20 high at 60, it opens at 180. Without a visible caret, the event's own place is
        // used.
        const caret = editor.getScrolledVisiblePosition(editor.getPosition()!);
        const { left, top } = domNode.getBoundingClientRect();
        openMenu(
            {
                clientX: isByMouse || !caret ? browserEvent.clientX : left + caret.left,
                clientY: isByMouse || !caret ? browserEvent.clientY : top + caret.top + caret.height,
                currentTarget: domNode,
                preventDefault: () => event.preventDefault(),
            },
            [...clipboardEntries(editor), ...entries()],
        );
    });
}
