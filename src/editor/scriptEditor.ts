import { followTheme } from "./editorTheme.ts";
import { monaco } from "./monaco.ts";
import type { Model } from "./scriptModels.ts";

followTheme();
const place = document.createElement("div");
// The second class gives the editor's colours to its context menu, which stands beside it.
place.className = "script-editor monaco-component";

/** One editor serves all scripts: the tab in front borrows it, so that changing tabs costs no new editor. */
export const editor = monaco.editor.create(place, {
    model: null,
    ariaLabel: "Script",
    automaticLayout: true,
    fixedOverflowWidgets: true,
    fontFamily: 'ui-monospace, "Cascadia Code", "SF Mono", Menlo, Consolas, "DejaVu Sans Mono", "Liberation Mono", monospace',
    fontSize: 13,
    lineHeight: 20,
    padding: { top: 8, bottom: 8 },
    lineNumbersMinChars: 4,
    lineDecorationsWidth: 12,
    minimap: { enabled: false },
    stickyScroll: { enabled: false },
    "semanticHighlighting.enabled": true,
    scrollBeyondLastLine: false,
    overviewRulerBorder: false,
    hideCursorInOverviewRuler: true,
    renderFinalNewline: "on",
    renderLineHighlight: "all",
    renderLineHighlightOnlyWhenFocus: true,
    guides: { indentation: false },
    scrollbar: { useShadows: false, verticalScrollbarSize: 10, horizontalScrollbarSize: 10 },
    find: { addExtraSpaceOnTop: false },
    // Enter ends a line; it takes a suggestion only when that changes the text.
    acceptSuggestionOnEnter: "smart",
    suggest: { showStatusBar: false, preview: false },
    // Letters of any script may stand in a literal; an invisible one is still worth a mark.
    unicodeHighlight: { ambiguousCharacters: false },
});

performance.mark("editor");

const views = new WeakMap<Model, monaco.editor.ICodeEditorViewState>();

/** Shows a script in the given element until the returned function is called. */
export function showScript(host: HTMLElement, model: Model): () => void {
    host.append(place);
    editor.setModel(model);
    editor.restoreViewState(views.get(model) ?? null);
    editor.layout();
    editor.focus();
    return () => {
        const view = editor.saveViewState();
        if (view) {
            views.set(model, view);
        }
        editor.setModel(null);
        place.remove();
    };
}
