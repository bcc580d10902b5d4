import { changeCodeSize, useAppStore } from "../stores/appStore.ts";
import { codeLook, editorOptions } from "./editorOptions.ts";
import { followTheme } from "./editorTheme.ts";
import { monaco, type CodeEditor } from "./monaco.ts";

/** Editors that wait for the next text, so that changing tabs costs no new one. */
const idle: CodeEditor[] = [];
const mostIdle = 3;

/** What each editor's text needs, whatever the window's settings say. */
const ownOptions = new WeakMap<CodeEditor, monaco.editor.IEditorOptions>();

followTheme();
monaco.editor.addKeybindingRule({
    keybinding: monaco.KeyCode.Tab,
    command: "focusAndAcceptSuggestion",
    when: "suggestWidgetVisible && !suggestWidgetHasFocusedSuggestion && textInputFocus",
});

function makeEditor(): CodeEditor {
    const place = document.createElement("div");
    // The second class gives the editor's colours to what stands beside it.
    place.className = "code-editor monaco-component";
    // Before the editor, which would scroll.
    place.addEventListener("wheel", changeSizeByWheel, { capture: true, passive: false });
    const editor = monaco.editor.create(place, { ...editorOptions, ...codeLook(useAppStore.getState()), model: null });
    const following = useAppStore.subscribe((state, before) => {
        if (state.codeSize !== before.codeSize || state.isCodeWrapped !== before.isCodeWrapped) {
            editor.updateOptions({ ...codeLook(state), ...ownOptions.get(editor) });
        }
    });
    editor.onDidDispose(following);
    return editor;
}

function changeSizeByWheel(event: WheelEvent): void {
    if (event.ctrlKey) {
        event.preventDefault();
        event.stopPropagation();
        changeCodeSize(event.deltaY < 0 ? 1 : -1);
    }
}

/** Puts an editor without a text into the element. Whoever borrows it gives it back. */
export function borrowEditor(host: HTMLElement, options: monaco.editor.IEditorOptions): CodeEditor {
    const editor = idle.pop() ?? makeEditor();
    ownOptions.set(editor, options);
    host.append(editor.getContainerDomNode());
    editor.updateOptions({ ...editorOptions, ...codeLook(useAppStore.getState()), readOnly: false, domReadOnly: false, ...options });
    return editor;
}

export function giveBackEditor(editor: CodeEditor): void {
    editor.setModel(null);
    editor.getContainerDomNode().remove();
    if (idle.length < mostIdle) {
        idle.push(editor);
    } else {
        editor.dispose();
    }
}

// The first is made while its text is still on its way.
idle.push(makeEditor());
performance.mark("editor");
