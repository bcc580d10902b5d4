/*
 * Connects the editor's features for one language id to the Kusto language service. Each request
 * goes through `askKusto`, which hands the question the service and the script's address, and the
 * answer is then converted to the editor's format. Folds, hovers and completions turn a failed
 * request into an empty answer, while checks and colours pass the failure on to the helpers that
 * asked.
 */
import type { KustoCompletion } from "../../../language/kusto/messages.ts";
import { checkScripts } from "../checks.ts";
import { monaco } from "../monaco.ts";
import { colourScripts } from "../scriptColours.ts";
import { askKusto } from "./client.ts";

const { CompletionItemKind, CompletionItemInsertTextRule } = monaco.languages;

/**
 * The `Record` type makes a new kind of completion a type error until it has an icon here.
 */
const icons: Record<KustoCompletion["kind"], monaco.languages.CompletionItemKind> = {
    keyword: CompletionItemKind.Keyword,
    operator: CompletionItemKind.Operator,
    column: CompletionItemKind.Field,
    table: CompletionItemKind.Struct,
    function: CompletionItemKind.Function,
    variable: CompletionItemKind.Variable,
    database: CompletionItemKind.Module,
    type: CompletionItemKind.TypeParameter,
    option: CompletionItemKind.Property,
    text: CompletionItemKind.Text,
};

/**
 * Escapes the signs that have a meaning in snippets, so that `a$b}` becomes `a\$b\}` and is
 * inserted as `a$b}`.
 */
const inSnippet = (text: string): string => text.replace(/[\\$}]/g, "\\$&");

/** Checks, colours and folds Kusto scripts, and offers completions from the language service. */
export function startKusto(languageId: string): void {
    checkScripts(languageId, async (model) => {
        const errors = await askKusto(model, (service, uri) => service.errorsOf(uri));
        // A null answer is passed on as it is, which differs from an empty list of errors.
        return errors && { errors };
    });
    // Nothing is caught here because `colourScripts` turns a failure into null itself, which keeps
    // the old colours.
    colourScripts(languageId, (model, first, last) => askKusto(model, (service, uri) => service.tokensOf(uri, first, last)));
    monaco.languages.registerFoldingRangeProvider(languageId, {
        async provideFoldingRanges(model) {
            const folds = await askKusto(model, (service, uri) => service.foldsOf(uri)).catch(() => null);
            return folds?.map(([start, end]) => ({ start: start + 1, end: end + 1 }));
        },
    });
    monaco.languages.registerHoverProvider(languageId, {
        async provideHover(model, position) {
            const texts = await askKusto(model, (service, uri) => service.hoverAt(uri, model.getOffsetAt(position))).catch(() => []);
            // The fence names the language, so that the hover is coloured like a script.
            return { contents: texts.map((text) => ({ value: `\`\`\`${languageId}\n${text}\n\`\`\`` })) };
        },
    });
    monaco.languages.registerCompletionItemProvider(languageId, {
        triggerCharacters: [" ", "|", "(", ".", ","],
        async provideCompletionItems(model, position, { triggerCharacter }) {
            const offset = model.getOffsetAt(position);
            const found = await askKusto(model, (service, uri) => service.completionsAt(uri, offset, triggerCharacter)).catch(() => null);
            if (!found) {
                return null;
            }
            // The service answers with offsets into the text, and one range serves all
            // suggestions.
            const range = monaco.Range.fromPositions(model.getPositionAt(found.start), model.getPositionAt(found.end));
            // `$0` is where the cursor ends up: `f(` before and `)` after insert `f()` with the
            // cursor between the parentheses. Only the service's texts are escaped, not this mark.
            return {
                suggestions: found.items.map(({ kind, name, detail, order, before, after }) => ({
                    range,
                    label: { label: name, detail },
                    kind: icons[kind],
                    sortText: order,
                    // A function without parameters needs nothing between its parentheses.
                    insertText: detail === "()" ? inSnippet(before + after) : `${inSnippet(before)}$0${inSnippet(after)}`,
                    insertTextRules: CompletionItemInsertTextRule.InsertAsSnippet,
                })),
            };
        },
    });
}
