import type { editor } from "monaco-editor/editor";
import type { AppState } from "../stores/appStore.ts";

/** What every text in the window has in common, whether it can be changed or not. */
export const editorOptions = {
    automaticLayout: true,
    fixedOverflowWidgets: true,
    fontFamily: 'ui-monospace, "Cascadia Code", "SF Mono", Menlo, Consolas, "DejaVu Sans Mono", "Liberation Mono", monospace',
    contextmenu: false,
    autoIndent: "full",
    padding: { top: 8, bottom: 8 },
    // Only a debugger puts signs there.
    glyphMargin: false,
    selectOnLineNumbers: true,
    lineNumbersMinChars: 3,
    // The signs that fold take 16 more.
    lineDecorationsWidth: 0,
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
    // The languages know better than a list of the words in all scripts.
    wordBasedSuggestions: "off",
    // Letters of any script may stand in a literal; an invisible one is still worth a mark.
    unicodeHighlight: { ambiguousCharacters: false },
} as const satisfies editor.IStandaloneEditorConstructionOptions;

/** What the user chooses for all code. */
export const codeLook = ({ codeSize, isCodeWrapped }: AppState): editor.IEditorOptions => ({
    fontSize: codeSize,
    lineHeight: Math.round((codeSize * 20) / 13),
    wordWrap: isCodeWrapped ? "on" : "off",
});
