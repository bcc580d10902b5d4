// The code editor as a reader of texts; loaded with the first value that is shown.
import { followTheme } from "../../editor/editorTheme.ts";
import { monaco } from "../../editor/monaco.ts";

// Runs once, when this module is first loaded, and so before createTextView can be called.
followTheme();

/** With the token names that the theme gives colours to. */
const languages: Record<"json" | "xml", monaco.languages.IMonarchLanguage> = {
    json: {
        tokenPostfix: "",
        tokenizer: {
            root: [
                [/"(?:[^"\\]|\\.)*"(?=\s*:)/, "variable"],
                [/"(?:[^"\\]|\\.)*"?/, "string"],
                [/-?\d[\d.eE+-]*/, "number"],
                [/\b(?:true|false|null)\b/, "keyword"],
            ],
        },
    },
    xml: {
        tokenPostfix: "",
        tokenizer: {
            root: [
                [/<!--/, "comment", "@comment"],
                [/<[/?!]?[^\s<>/]+/, "keyword", "@tag"],
                [/[^<]+/, ""],
            ],
            comment: [
                [/-->/, "comment", "@pop"],
                [/[^-]+|-/, "comment"],
            ],
            tag: [
                [/[/?]?>/, "keyword", "@pop"],
                [/"[^"]*"?|'[^']*'?/, "string"],
                [/[^\s=>"'/?]+/, "variable"],
            ],
        },
    },
};
// The ids equal the forms that show receives, so it can pass these on as language names. Only
// "text" needs translating, to "plaintext".
for (const [id, language] of Object.entries(languages)) {
    monaco.languages.register({ id });
    monaco.languages.setMonarchTokensProvider(id, language);
}

/** Breaking long lines costs seconds in a text of more than these. */
const mostWrapped = 20_000;

/**
 * Stops counting as soon as the limit is passed, so a huge text isn't searched to its end. Exactly
 * 20,000 line breaks still allow wrapping; 20,001 don't.
 */
function hasManyLines(text: string): boolean {
    let count = 0;
    for (let at = text.indexOf("\n"); at >= 0 && count <= mostWrapped; at = text.indexOf("\n", at + 1)) {
        count += 1;
    }
    return count > mostWrapped;
}

/**
 * A handle on one editor. Each call of show replaces the text before it, and remove must come
 * last, because it disposes of what show works on.
 */
export interface TextView {
    show: (text: string, form: "json" | "xml" | "text") => void;
    remove: () => void;
}

/**
 * Creates one editor and one model, which are reused for all texts shown in this host. The font
 * family is read from the host once, so the host needs its styles by the time of this call.
 */
export function createTextView(host: HTMLElement): TextView {
    const model = monaco.editor.createModel("", "plaintext");
    model.updateOptions({ bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false } });
    const editor = monaco.editor.create(host, {
        model,
        ariaLabel: "Value",
        automaticLayout: true,
        readOnly: true,
        domReadOnly: true,
        wordWrap: "on",
        fixedOverflowWidgets: true,
        fontFamily: getComputedStyle(host).fontFamily,
        fontSize: 13,
        lineHeight: 20,
        padding: { top: 4, bottom: 8 },
        lineNumbersMinChars: 4,
        lineDecorationsWidth: 12,
        minimap: { enabled: false },
        stickyScroll: { enabled: false },
        scrollBeyondLastLine: false,
        overviewRulerBorder: false,
        hideCursorInOverviewRuler: true,
        renderLineHighlight: "none",
        guides: { indentation: false },
        scrollbar: { useShadows: false, verticalScrollbarSize: 10, horizontalScrollbarSize: 10 },
        find: { addExtraSpaceOnTop: false },
        unicodeHighlight: { ambiguousCharacters: false },
    });
    return {
        show(text, form) {
            // The old text is removed first, so that the changes of language and wrapping don't
            // have to process it. The new text is set only after both, so a text with too many
            // lines is never wrapped, not even briefly.
            model.setValue("");
            monaco.editor.setModelLanguage(model, form === "text" ? "plaintext" : form);
            editor.updateOptions({ wordWrap: hasManyLines(text) ? "off" : "on" });
            model.setValue(text);
            // The editor is reused, so it could otherwise keep the scroll position of the text
            // before.
            editor.setScrollTop(0);
        },
        remove() {
            // The model was created separately and handed to the editor, which therefore doesn't
            // dispose of it. Without the second call it would stay in memory.
            editor.dispose();
            model.dispose();
        },
    };
}
