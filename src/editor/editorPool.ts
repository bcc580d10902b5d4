import { changeCodeSize, useAppStore } from "../stores/appStore.ts";
import { bindSuggestionKeys } from "./acceptSuggestion.ts";
import { codeLook, editorOptions } from "./editorOptions.ts";
import { followTheme } from "./editorTheme.ts";
import { monaco, type CodeEditor } from "./monaco.ts";

/** Unused editors that are ready for the next text, so that switching tabs doesn't create new ones. */
const idle: CodeEditor[] = [];
const mostIdle = 3;

/** The options of each editor's text, which override the window's settings. */
const ownOptions = new WeakMap<CodeEditor, monaco.editor.IEditorOptions>();

followTheme();
bindSuggestionKeys();

function makeEditor(): CodeEditor {
    const place = document.createElement("div");
    // The second class applies the editor's colours to the elements next to it.
    place.className = "code-editor monaco-component";
    // Handled before the editor, which would scroll.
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

/** Puts an empty editor into the element. The caller must return it. */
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

// The first editor is created while its text is still loading.
idle.push(makeEditor());
performance.mark("editor");
