import type { MirrorModel } from "monaco-editor/editor/editor.worker";
import { TokenWriter, type TokenKind } from "../tokens.ts";
import type { KustoCompletion, KustoService } from "./messages.ts";

/** Indexed by the service's numbers, like the other two. */
const tokenKinds: TokenKind[] = [
    "name",
    "comment",
    "name",
    "keyword",
    "number",
    "string",
    "keyword",
    "name",
    "name",
    "name",
    "function",
    "variable",
    "variable",
    "name",
    "variable",
    "variable",
    "keyword",
    "name",
    "keyword",
    "keyword",
    "keyword",
    "name",
    "name",
    "variable",
    "keyword",
];
const completionKinds: KustoCompletion["kind"][] = [
    "text",
    "keyword",
    "operator",
    "text",
    "text",
    "text",
    "keyword",
    "keyword",
    "keyword",
    "keyword",
    "keyword",
    "operator",
    "keyword",
    "column",
    "table",
    "function",
    "function",
    "function",
    "function",
    "variable",
    "variable",
    "database",
    "database",
    "table",
    "table",
    "table",
    "type",
    "option",
    "table",
];
/** The kinds that are left out, because markers in the text show them already: errors, warnings and suggestions. */
const diagnosticInfo = new Set([1, 2, 3]);

/** "The name does not refer to any known table". The service knows no database, so every name may be a table. */
const unknownTable = "KS204";

const hasText = (line: string): boolean => line.trim() !== "";
const arrayOf = <Item>(list: Kusto.Language.Editor.List<Item>): Item[] =>
    Array.from({ length: list.Count }, (_, index) => list.getItem(index));

export function createKustoService(getMirrorModels: () => MirrorModel[]): KustoService {
    const scripts = new Map<string, { version: number; text: string; script: Kusto.Language.Editor.CodeScript }>();

    /** Parses only the queries that have changed. */
    function read(uri: string): { text: string; script: Kusto.Language.Editor.CodeScript } {
        const models = getMirrorModels();
        const model = models.find((model) => model.uri.toString() === uri);
        if (!model) {
            throw new Error(`The Kusto worker has no script ${uri}.`);
        }
        [...scripts.keys()].filter((known) => !models.some(({ uri }) => uri.toString() === known)).forEach((gone) => scripts.delete(gone));
        const known = scripts.get(uri);
        if (known?.version === model.version) {
            return known;
        }
        const text = model.getValue();
        const fresh = {
            version: model.version,
            text,
            script: known ? known.script.WithText(text) : Kusto.Language.Editor.CodeScript.From$1(text),
        };
        scripts.set(uri, fresh);
        return fresh;
    }

    return {
        errorsOf: (uri) =>
            arrayOf(read(uri).script.Blocks)
                .flatMap((block) => arrayOf(block.Service.GetDiagnostics()))
                .filter(({ Code, Severity }) => Severity === "Error" && Code !== unknownTable)
                .map(({ Message, Start, Length }) => ({ message: Message, start: Start, end: Start + Length })),

        completionsAt(uri, offset, typed) {
            const { Service } = read(uri).script.GetBlockAtPosition(offset);
            if (typed !== undefined && !Service.ShouldAutoComplete(offset, typed.charCodeAt(0))) {
                return null;
            }
            const { EditStart, EditLength, Items } = Service.GetCompletionItems(
                offset,
                Kusto.Language.Editor.CompletionOptions.Default.WithAutoAppendWhitespace(false),
            );
            return {
                start: EditStart,
                end: EditStart + EditLength,
                items: arrayOf(Items).map(({ Kind, DisplayText, MatchText, OrderText, BeforeText, AfterText }) => {
                    const name = DisplayText.startsWith(MatchText) ? MatchText : DisplayText;
                    return {
                        kind: completionKinds[Kind] ?? "text",
                        name,
                        detail: DisplayText.slice(name.length),
                        order: OrderText,
                        before: BeforeText,
                        after: AfterText,
                    };
                }),
            };
        },

        hoverAt: (uri, offset) =>
            arrayOf(read(uri).script.GetBlockAtPosition(offset).Service.GetQuickInfo(offset).Items)
                .filter(({ Kind }) => !diagnosticInfo.has(Kind))
                .map(({ Text }) => Text),

        tokensOf(uri, first, last) {
            const { text, script } = read(uri);
            const rowStarts = [0, ...[...text.matchAll(/\n/g)].map(({ index }) => index + 1)];
            const start = rowStarts[first] ?? text.length;
            const end = rowStarts[last + 1] ?? text.length;
            const writer = new TokenWriter(text, start, first, { first, last });
            for (const { Start, Service, Text } of arrayOf(script.Blocks)) {
                if (Start < end && Start + Text.length > start) {
                    const from = Math.max(Start, start);
                    for (const { Kind, Start: tokenStart, Length } of arrayOf(
                        Service.GetClassifications(from, Math.min(Start + Text.length, end) - from).Classifications,
                    )) {
                        writer.writeUpTo(tokenStart, "name");
                        writer.writeUpTo(tokenStart + Length, tokenKinds[Kind] ?? "name");
                    }
                }
            }
            return writer.tokens();
        },

        foldsOf(uri) {
            let row = 0;
            return arrayOf(read(uri).script.Blocks).flatMap(({ Text }) => {
                const lines = Text.split("\n");
                const top = row;
                row += lines.length - 1;
                const [first, last] = [lines.findIndex(hasText), lines.findLastIndex(hasText)];
                return first < last ? [[top + first, top + last] as [number, number]] : [];
            });
        },
    };
}
