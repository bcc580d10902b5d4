import type { Completion, Offer } from "../../../language/parseClient.ts";
import { withFunctions, withOwners } from "../../../language/completion/owners.ts";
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

const quotedTexts = /'[^']*'|"[^"]*"|`[^`]*`|\[[^\]]*\]/g;
/** In UTF-16 units. */
const longestLine = 2000;
const mostNames = 200;

/** Returns the quoted name around the cursor. The editor closes a quote as soon as it is opened. `quotes` are those that open a name. */
function quotedNameAt(line: string, at: number, quotes: string): { start: number; end: number } | undefined {
    const found =
        line.length > longestLine
            ? undefined
            : [...line.matchAll(quotedTexts)].find(({ index, 0: { length } }) => index < at && at < index + length);
    return found && quotes.includes(found[0][0]!) ? { start: found.index, end: found.index + found[0].length } : undefined;
}

/** Offers the names of tables and columns for a name whose quotes are already there. */
function quotedSuggestions(offers: readonly Offer[], range: monaco.Range, line: string): monaco.languages.CompletionItem[] {
    const [open, close] = [line[range.startColumn - 1]!, line[range.endColumn - 2]!];
    const typed = line.slice(range.startColumn, range.endColumn - 2);
    const isFitting = ({ kind, text }: Offer): boolean =>
        /^(?:column|schema|table)$/.test(kind) && text.toUpperCase().includes(typed.toUpperCase());
    const names = offers.filter(isFitting);
    const seen = new Set<string>();
    const isNew = ({ text, written = text }: Offer): boolean => seen.size < seen.add(JSON.stringify([text, written])).size;
    return names
        .filter(isNew)
        .slice(0, mostNames)
        .map(({ text, written = text, kind, detail = "" }, index) => ({
            label: { label: text, description: detail },
            // A table of another schema is already written with its schema.
            insertText: written === text ? `${open}${text.replaceAll(close, close + close)}${close}` : written,
            filterText: `${open}${comparedText(text, typed)}`,
            kind: icons[kind],
            sortText: String(index).padStart(5, "0"),
            range,
        }));
}

/** Places where columns have no qualifier: `JOIN t USING (`, and in PostgreSQL `SET`. */
const takesBareColumns = /\b(?:using\s*\([^)]*|set\s+)$/i;

/** Returns the part of a name that begins with what was typed: the whole name, or what is behind its dot. */
const begunName = (text: string, typed: string): string | undefined =>
    [text, text.slice(text.lastIndexOf(".") + 1)].find((name) => name.toUpperCase().startsWith(typed.toUpperCase()));

/**
 * Returns the text that the editor compares with what was typed. By itself, it puts names in the other case, and those behind a dot, below
 * all others.
 */
function comparedText(text: string, typed: string): string {
    const begun = begunName(text, typed);
    return begun === undefined ? text : typed + begun.slice(typed.length);
}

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
    quotes: string,
): void {
    monaco.languages.registerCompletionItemProvider(languageId, {
        triggerCharacters: ["@", ".", ...quotes],
        async provideCompletionItems(model, position, _, token) {
            const version = model.getVersionId();
            // Runs once the editor has accepted this answer.
            const askAgain = (start: monaco.Position, wasAnswered: boolean): void => {
                if (!token.isCancellationRequested && !model.isDisposed() && model.getVersionId() !== version) {
                    setTimeout(askForNewestWord, 0, model, start, wasAnswered);
                }
            };
            const whole = model.getLineContent(position.lineNumber);
            const quoted = quotedNameAt(whole, position.column - 1, quotes);
            if (quoted) {
                const range = new monaco.Range(position.lineNumber, quoted.start + 1, position.lineNumber, quoted.end + 1);
                const own = await completionAt(model, model.getOffsetAt(range.getStartPosition())).catch(() => null);
                const typed = whole.slice(quoted.start + 1, position.column - 1);
                const completion = own && (await complete(model, own, whole.slice(0, quoted.start), typed));
                askAgain(range.getStartPosition().delta(0, 1), own !== null);
                return { suggestions: quotedSuggestions(completion?.offers ?? [], range, whole), incomplete: true };
            }
            const line = lineBefore(model, position);
            if (quotes.includes(line.at(-1) || " ")) {
                // Behind a closed name.
                return { suggestions: [] };
            }
            const [typed] = nameBeforeCursor.exec(line)!;
            // The lines may be gone when the answer is there.
            const isSmall = isTypedSmall(model, line, position.lineNumber, typed);
            const own = await completionAt(model, model.getOffsetAt(position)).catch(() => null);
            const before = line.slice(0, line.length - typed.length);
            const completion = own && (await complete(model, own, before, typed));
            const offers = completion?.offers ?? [];
            const start = position.delta(0, -typed.length);
            askAgain(start, own !== null);
            const range = monaco.Range.fromPositions(start, position);
            const named = takesBareColumns.test(before) ? offers : withOwners(offers);
            const fitting = [
                ...withFunctions(named.filter(({ text }) => begunName(text, typed) !== undefined)),
                ...named.filter(({ text }) => begunName(text, typed) === undefined && text.toUpperCase().includes(typed.toUpperCase())),
            ];
            return {
                suggestions: fitting.map(({ text, written = text, kind, detail = "" }, index) => {
                    const isWord = (kind === "keyword" || kind === "function" || kind === "type") && text === text.toUpperCase();
                    const insertText = isWord && isSmall ? written.toLowerCase() : written;
                    const shown = isWord ? insertText : text;
                    return {
                        label: { label: shown, description: detail },
                        insertText,
                        filterText: comparedText(shown, typed),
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
