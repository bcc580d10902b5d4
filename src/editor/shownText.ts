/*
 * Makes read-only models for texts that aren't a tab's script, in one of the script languages, in
 * JSON or XML, or without colours. JSON and XML get their tokenizers as soon as this module loads,
 * while a script language is started when a text first asks for it. Each model carries a URI
 * scheme of its own, and that scheme alone is how `isShownOnly` recognises it later.
 */
import { isLanguageId, type LanguageId } from "./languages.ts";
import { monaco, type Model } from "./monaco.ts";
import { startLanguage } from "./startLanguage.ts";

/** Colours for documents, by their names in the theme. */
const documents = {
    json: {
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
} satisfies Record<string, monaco.languages.IMonarchLanguage>;

for (const [id, language] of Object.entries(documents)) {
    monaco.languages.register({ id });
    // Monarch would otherwise append the language's id to each token, as in "string.json".
    monaco.languages.setMonarchTokensProvider(id, { tokenPostfix: "", ...language });
}

export type TextLanguage = LanguageId | keyof typeof documents | "text";

const scheme = "shown";

/** Whether the text is read-only. Such texts aren't checked for errors. */
export const isShownOnly = ({ uri }: Model): boolean => uri.scheme === scheme;

/**
 * Goes into each URI, since Monaco refuses a second model with the URI of a living one. The first
 * path is /1.
 */
let lastNumber = 0;

/** Creates the model of a text that isn't a tab's script. The caller must dispose of it. */
export function makeShownText(text: string, language: TextLanguage): Model {
    if (isLanguageId(language)) {
        // Not awaited, so the caller gets its model at once.
        void startLanguage(language);
    }
    const model = monaco.editor.createModel(
        text,
        language === "text" ? "plaintext" : language,
        monaco.Uri.from({ scheme, path: `/${++lastNumber}` }),
    );
    model.updateOptions({ bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false } });
    return model;
}
