// The code editor, with only those of its features that scripts use.
import "monaco-editor/features/anchorSelect/register";
import "monaco-editor/features/bracketMatching/register";
import "monaco-editor/features/caretOperations/register";
import "monaco-editor/features/clipboard/register";
import "monaco-editor/features/codicon/register";
import "monaco-editor/features/comment/register";
import "monaco-editor/features/cursorUndo/register";
import "monaco-editor/features/diffEditor/register";
import "monaco-editor/features/dnd/register";
import "monaco-editor/features/find/register";
import "monaco-editor/features/folding/register";
import "monaco-editor/features/hover/register";
import "monaco-editor/features/indentation/register";
import "monaco-editor/features/lineSelection/register";
import "monaco-editor/features/linesOperations/register";
import "monaco-editor/features/longLinesHelper/register";
import "monaco-editor/features/middleScroll/register";
import "monaco-editor/features/multicursor/register";
import "monaco-editor/features/semanticTokens/register";
import "monaco-editor/features/smartSelect/register";
import "monaco-editor/features/snippet/register";
import "monaco-editor/editor/contrib/suggest/browser/suggestController";
import "monaco-editor/features/toggleTabFocusMode/register";
import "monaco-editor/features/tokenization/register";
import "monaco-editor/features/unicodeHighlighter/register";
import "monaco-editor/features/unusualLineTerminators/register";
import "monaco-editor/features/wordHighlighter/register";
import "monaco-editor/features/wordOperations/register";
import "monaco-editor/features/wordPartOperations/register";

import type { editor } from "monaco-editor/editor";

export * as monaco from "monaco-editor/editor";

/**
 * The text of one script, apart from any editor that shows it. Code that only reads or edits text
 * can take this type and work while no editor is attached.
 */
export type Model = editor.ITextModel;
/**
 * The type that `monaco.editor.create` returns. Its model can be null, so callers must check
 * `getModel()` before using it.
 */
export type CodeEditor = editor.IStandaloneCodeEditor;

// The editor looks up this global when it needs a worker, so it must be set before then. Importing
// `monaco` through this module ensures that, since this assignment runs before the importing
// module's own code.
self.MonacoEnvironment = {
    // The address is resolved against this module, not the page. Each call starts another worker.
    getWorker: () => new Worker(new URL("./editorWorker.ts", import.meta.url), { type: "module", name: "editor" }),
};
