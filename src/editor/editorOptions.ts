import type { editor } from "monaco-editor/editor";
import type { AppState } from "../stores/appStore.ts";

/** Options for every text in the window, whether it can be edited or not. */
export const editorOptions = {
    automaticLayout: true,
    fixedOverflowWidgets: true,
    fontFamily: 'ui-monospace, "Cascadia Code", "SF Mono", Menlo, Consolas, "DejaVu Sans Mono", "Liberation Mono", monospace',
    contextmenu: false,
    autoIndent: "full",
    padding: { top: 8, bottom: 8 },
    // Only a debugger shows signs there.
    glyphMargin: false,
    selectOnLineNumbers: true,
    lineNumbersMinChars: 3,
    // The folding controls take another 16 pixels.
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
    // No suggestion is selected until an arrow key is pressed, so Enter ends the line after `FROM customers c`.
    suggest: { showStatusBar: false, preview: false, selectionMode: "never" },
    // The languages offer better suggestions than a list of the words in all scripts.
    wordBasedSuggestions: "off",
    // Strings may contain letters of any alphabet. Invisible characters are still marked.
    unicodeHighlight: { ambiguousCharacters: false },
} as const satisfies editor.IStandaloneEditorConstructionOptions;

/** The user's settings for all code. */
export const codeLook = ({ codeSize, isCodeWrapped }: AppState): editor.IEditorOptions => ({
    fontSize: codeSize,
    lineHeight: Math.round((codeSize * 20) / 13),
    wordWrap: isCodeWrapped ? "on" : "off",
});
