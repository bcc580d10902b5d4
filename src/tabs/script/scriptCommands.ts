import { scriptLanguages, type LanguageId } from "../../editor/languages.ts";
import { changeCodeSize, toggleCodeWrap } from "../../stores/appStore.ts";
import type { TabCommand } from "../tabKind.ts";
import type { ScriptState } from "./scriptTab.tsx";

type ScriptCommand = TabCommand<ScriptState>;

type Editing = typeof import("../../editor/editing.ts");

/**
 * The editor's code loads with the first script. After that, commands run synchronously, since the next key may be meant for what a command
 * opens.
 */
let editing: Editing | undefined;

export function offerEditing(loaded: Editing): void {
    editing = loaded;
}

/** The script at the moment of the key press, even if the command's own code still has to be loaded. */
export const scriptNow: Editing["scriptNow"] = (id) => editing?.scriptNow(id);

/** Not the editor's search, or the text of a value next to the results. */
const inScript = ".script-host .native-edit-context";

/** One of the editor's own actions. Outside the script, its keys are free for other commands. */
const inText = (label: string, action: string, ...keys: string[]): ScriptCommand => ({
    label,
    keys,
    keysIn: inScript,
    repeats: true,
    run: (id) => editing?.act(id, action),
});

const readAs = (language: LanguageId): ScriptCommand => ({
    label: `Read the script as ${scriptLanguages[language].name}`,
    applies: (_, state) => state.language !== language,
    run: (id) => editing?.setLanguage(id, language),
});

const files = (): Promise<typeof import("./scriptFiles.tsx")> => import("./scriptFiles.tsx");

/** The commands for the active script. */
export const scriptCommands = {
    save: { label: "Save the script in its file", keys: ["Ctrl+S"], run: (id) => void files().then(({ saveScript }) => saveScript(id)) },
    saveAs: {
        label: "Save the script as another file",
        keys: ["Ctrl+Shift+S"],
        run: (id) => void files().then(({ saveScriptAs }) => saveScriptAs(id)),
    },
    // Without keys here: Ctrl+Z must also work in the editor's own search field.
    undoEdit: inText("Undo the last change in the script", "undo"),
    redoEdit: inText("Redo the last undone change in the script", "redo"),
    find: inText("Find in the script", "actions.find", "Ctrl+F"),
    replace: inText("Replace in the script", "editor.action.startFindReplaceAction", "Ctrl+H"),
    goToLine: { label: "Go to a line", keys: ["Ctrl+G"], keysIn: inScript, run: (id) => void editing?.goToLine(id) },
    nextError: { label: "Go to the next error", keys: ["F8"], run: (id) => editing?.goToError(id, 1) },
    previousError: {
        label: "Go to the previous error",
        keys: ["Shift+F8"],
        run: (id) => editing?.goToError(id, -1),
    },
    comment: inText("Comment or uncomment the lines", "editor.action.commentLine", "Ctrl+/"),
    upperCase: inText("Change to upper case", "editor.action.transformToUppercase", "Ctrl+Shift+U"),
    lowerCase: inText("Change to lower case", "editor.action.transformToLowercase", "Ctrl+Shift+L"),
    fold: inText("Fold the statement", "editor.fold", "Ctrl+Shift+["),
    unfold: inText("Unfold the statement", "editor.unfold", "Ctrl+Shift+]"),
    foldAll: inText("Fold all statements", "editor.foldAll", "Ctrl+K Ctrl+0"),
    unfoldAll: inText("Unfold all statements", "editor.unfoldAll", "Ctrl+K Ctrl+J"),
    moveLinesUp: inText("Move the lines up", "editor.action.moveLinesUpAction", "Alt+ArrowUp"),
    moveLinesDown: inText("Move the lines down", "editor.action.moveLinesDownAction", "Alt+ArrowDown"),
    copyLines: inText("Duplicate the lines", "editor.action.copyLinesDownAction", "Shift+Alt+ArrowDown"),
    deleteLines: inText("Delete the lines", "editor.action.deleteLines", "Ctrl+Shift+K"),
    joinLines: inText("Join the lines", "editor.action.joinLines"),
    sortLines: inText("Sort the lines", "editor.action.sortLinesAscending"),
    selectNext: inText("Add the next match to the selection", "editor.action.addSelectionToNextFindMatch", "Ctrl+D"),
    selectEqual: inText("Select all matches", "editor.action.selectHighlights", "Ctrl+F2"),
    bracket: inText("Go to the matching bracket", "editor.action.jumpToBracket", "Ctrl+Shift+\\"),
    wrap: { label: "Turn line wrapping on or off", keys: ["Alt+Z"], run: toggleCodeWrap },
    larger: {
        label: "Larger font in scripts (zoom in)",
        keys: ["Ctrl++", "Ctrl+=", "Ctrl+Shift++"],
        keysIn: ".code-editor",
        run: () => changeCodeSize(1),
    },
    smaller: { label: "Smaller font in scripts (zoom out)", keys: ["Ctrl+-"], keysIn: ".code-editor", run: () => changeCodeSize(-1) },
    usualSize: { label: "Normal font size in scripts (reset zoom)", keys: ["Ctrl+0"], keysIn: ".code-editor", run: () => changeCodeSize() },
    ...Object.fromEntries(Object.keys(scriptLanguages).map((id) => [`readAs-${id}`, readAs(id as LanguageId)])),
} satisfies Record<string, ScriptCommand>;

/** The entries of a script's context menu after cut, copy and paste. */
export const scriptMenu: (keyof typeof scriptCommands | null)[] = [null, "comment", "upperCase", "lowerCase", null, "find", "replace"];
