import type { Completion, Offer } from "../../../language/parseClient.ts";
import { withOwners } from "../../../language/completion/owners.ts";
import { monaco, type Model } from "../monaco.ts";

const { CompletionItemKind } = monaco.languages;

const icons: Record<Offer["kind"], monaco.languages.CompletionItemKind> = {
    column: CompletionItemKind.Field,
    function: CompletionItemKind.Function,
    keyword: CompletionItemKind.Keyword,
    schema: CompletionItemKind.Module,
    table: CompletionItemKind.Struct,
    type: CompletionItemKind.TypeParameter,
    value: CompletionItemKind.EnumMember,
    variable: CompletionItemKind.Variable,
};

/** How much of a line before the cursor is read, in UTF-16 units. On a long word, the patterns take quadratic time. */
const lookBack = 500;
const lineBefore = (model: Model, { lineNumber, column }: monaco.Position): string =>
    model.getLineContent(lineNumber).slice(Math.max(0, column - 1 - lookBack), column - 1);

/** The name or word that ends at the cursor. */
const nameBeforeCursor = /[\p{L}\p{N}_@#$]*$/u;
/** The last word before the cursor that can be written in upper or lower case. */
const lastWord = /[a-z]{2,}(?=[^a-z]*$)/i;

/** Places where columns have no qualifier: `JOIN t USING (`, and in PostgreSQL `SET`. */
const takesBareColumns = /\b(?:using\s*\([^)]*|set\s+)$/i;

/** In lines. */
const farthestWord = 50;

/** Whether keywords should be in lower case, like the last ones that were typed. */
function isTypedSmall(model: Model, line: string, lineNumber: number, typed: string): boolean {
    let [word = ""] = /[a-z]/i.test(typed) ? [typed] : (lastWord.exec(line) ?? []);
    for (let above = lineNumber - 1; word === "" && above > Math.max(0, lineNumber - farthestWord); above--) {
        [word = ""] = lastWord.exec(model.getLineContent(above).slice(0, lookBack)) ?? [];
    }
    return word !== "" && word === word.toLowerCase();
}

/**
 * The editor asks for one word at a time. While the parser was working, the user may have started another word that the editor didn't ask
 * about, or have changed the text, so that there was no answer.
 */
function askForNewestWord(model: Model, asked: monaco.Position, wasAnswered: boolean): void {
    const editor = monaco.editor.getEditors().find((other) => other.getModel() === model && other.hasTextFocus());
    const position = editor?.getPosition();
    if (position) {
        const [typed] = nameBeforeCursor.exec(lineBefore(model, position))!;
        if (typed !== "" && !(wasAnswered && position.delta(0, -typed.length).equals(asked))) {
            editor!.trigger("typing", "editor.action.triggerSuggest", { auto: true });
        }
    }
}

/**
 * Offers completions at the cursor, best first. Nothing is inserted without being chosen. `complete` adds what the script alone can't
 * provide. It gets the part of the line before the word that is being typed.
 */
export function offerWords(
    languageId: string,
    completionAt: (model: Model, offset: number) => Promise<Completion | null>,
    complete: (model: Model, completion: Completion, before: string, typed: string) => Promise<Completion>,
): void {
    monaco.languages.registerCompletionItemProvider(languageId, {
        triggerCharacters: ["@", "."],
        async provideCompletionItems(model, position, _, token) {
            const line = lineBefore(model, position);
            const [typed] = nameBeforeCursor.exec(line)!;
            const version = model.getVersionId();
            // The lines may be gone when the answer is there.
            const isSmall = isTypedSmall(model, line, position.lineNumber, typed);
            const own = await completionAt(model, model.getOffsetAt(position)).catch(() => null);
            const before = line.slice(0, line.length - typed.length);
            const completion = own && (await complete(model, own, before, typed));
            const offers = completion?.offers ?? [];
            const start = position.delta(0, -typed.length);
            if (!token.isCancellationRequested && !model.isDisposed() && model.getVersionId() !== version) {
                // Runs once the editor has accepted this answer.
                setTimeout(askForNewestWord, 0, model, start, own !== null);
            }
            const range = monaco.Range.fromPositions(start, position);
            const fitting = (takesBareColumns.test(before) ? offers : withOwners(offers)).filter(({ text }) =>
                text.toUpperCase().includes(typed.toUpperCase()),
            );
            return {
                suggestions: fitting.map(({ text, written = text, kind, detail = "" }, index) => {
                    const isWord = (kind === "keyword" || kind === "function" || kind === "type") && text === text.toUpperCase();
                    const insertText = isWord && isSmall ? written.toLowerCase() : written;
                    return {
                        label: { label: isWord ? insertText : text, description: detail },
                        insertText,
                        kind: icons[kind],
                        sortText: String(index).padStart(5, "0"),
                        range,
                    };
                }),
                // Each further letter may change which suggestions come first.
                incomplete: true,
            };
        },
    });
}
