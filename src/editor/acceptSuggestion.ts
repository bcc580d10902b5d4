import { monaco, type CodeEditor } from "./monaco.ts";

/** The parts of the editor's suggestions that are used here. The editor doesn't declare them. */
interface Suggestions extends monaco.editor.IEditorContribution {
    focusSuggestion: () => void;
    acceptSelectedSuggestion: (keepAlternatives: boolean, replacesWord: boolean) => void;
    widget: {
        value: {
            getFocusedItem: () => { item: { position: monaco.IPosition }; model: SuggestionList } | undefined;
            showSuggestions: (list: SuggestionList, index: number, isFrozen: boolean, isAuto: boolean, noFocus: boolean) => void;
        };
    };
}

interface SuggestionList {
    /** Determines which suggestions are in the list, and their order. */
    lineContext: { leadingLineContent: string; characterCountDelta: number };
}

/**
 * Accepts the selected suggestion, or the first one. Until those for the newest letters are there, the editor still shows the ones for
 * earlier letters. Of these, only the ones that fit are left. If none fits, the list closes.
 */
function acceptSuggestion(editor: CodeEditor): void {
    const suggestions = editor.getContribution<Suggestions>("editor.contrib.suggestController")!;
    const shown = suggestions.widget.value;
    if (!shown.getFocusedItem()) {
        suggestions.focusSuggestion();
    }
    const focused = shown.getFocusedItem();
    const { lineNumber, column } = editor.getPosition()!;
    const leadingLineContent = editor
        .getModel()!
        .getLineContent(lineNumber)
        .slice(0, column - 1);
    if (focused && focused.model.lineContext.leadingLineContent !== leadingLineContent) {
        focused.model.lineContext = { leadingLineContent, characterCountDelta: column - focused.item.position.column };
        shown.showSuggestions(focused.model, 0, false, true, false);
    }
    suggestions.acceptSelectedSuggestion(true, false);
}

/** Lets Tab accept a suggestion even if none is selected, and Enter only the selected one. */
export function bindSuggestionKeys(): void {
    const command = "acceptFittingSuggestion";
    monaco.editor.addEditorAction({ id: command, label: "Accept the suggestion", run: (editor) => acceptSuggestion(editor as CodeEditor) });
    monaco.editor.addKeybindingRules([
        { keybinding: monaco.KeyCode.Tab, command, when: "suggestWidgetVisible && textInputFocus" },
        {
            keybinding: monaco.KeyCode.Enter,
            command,
            when: "suggestWidgetVisible && suggestWidgetHasFocusedSuggestion && suggestionMakesTextEdit && textInputFocus",
        },
    ]);
}
