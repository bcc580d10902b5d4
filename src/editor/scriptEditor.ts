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
    // None is chosen until the arrow keys choose one: Enter ends the line behind `FROM customers c`.
    suggest: { showStatusBar: false, preview: false, selectionMode: "never" },
    // Letters of any script may stand in a literal; an invisible one is still worth a mark.
    unicodeHighlight: { ambiguousCharacters: false },
});

monaco.editor.addKeybindingRule({
    keybinding: monaco.KeyCode.Tab,
    command: "focusAndAcceptSuggestion",
    when: "suggestWidgetVisible && !suggestWidgetHasFocusedSuggestion && textInputFocus",
});

performance.mark("editor");

const VIEWS_KEY = "pelquin-script-views";

/** Where each tab's script was left, its cursors and how far it was scrolled. A reload of the window keeps it. */
const views = new Map(JSON.parse(sessionStorage.getItem(VIEWS_KEY) ?? "[]") as [tabId: string, view: monaco.editor.ICodeEditorViewState][]);
let shownTab: string | undefined;

function keepView(): void {
    const view = editor.saveViewState();
    if (shownTab !== undefined && view) {
        views.set(shownTab, view);
    }
}

addEventListener("pagehide", () => {
    keepView();
    sessionStorage.setItem(VIEWS_KEY, JSON.stringify([...views]));
});

/** Shows a tab's script in the given element until the returned function is called. */
export function showScript(host: HTMLElement, tabId: string, model: Model): () => void {
    host.append(place);
    shownTab = tabId;
    editor.setModel(model);
    editor.restoreViewState(views.get(tabId) ?? null);
    editor.layout();
    editor.focus();
    return () => {
        keepView();
        shownTab = undefined;
        editor.setModel(null);
        place.remove();
    };
}
