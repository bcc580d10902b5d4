import { tokenKinds, type TokenKind } from "../../language/tokens.ts";
import { monaco, type Model } from "./monaco.ts";

/** The editor theme's names for the kinds of tokens. */
const colours: Record<TokenKind, string> = {
    keyword: "keyword",
    name: "identifier",
    variable: "variable",
    function: "predefined",
    string: "string",
    number: "number",
    comment: "comment",
};
const legend = { tokenTypes: tokenKinds.map((kind) => colours[kind]), tokenModifiers: [] };

/** Converts tokens to the editor's format: each row is relative to the previous token's, and so is a column on the same row. */
function relativeTokens(tokens: Uint32Array): Uint32Array {
    const data = new Uint32Array((tokens.length / 4) * 5);
    let [rowBefore, columnBefore] = [0, 0];
    for (let from = 0, to = 0; from < tokens.length; from += 4, to += 5) {
        const [row, column] = [tokens[from]!, tokens[from + 1]!];
        data.set([row - rowBefore, row === rowBefore ? column - columnBefore : column, tokens[from + 2]!, tokens[from + 3]!], to);
        [rowBefore, columnBefore] = [row, column];
    }
    return data;
}

/** Colours the visible part of a script with the tokens on those rows. Without tokens, the old colours stay. */
export function colourScripts(
    languageId: string,
    tokensOf: (model: Model, first: number, last: number) => Promise<Uint32Array | null>,
): void {
    monaco.languages.registerDocumentRangeSemanticTokensProvider(languageId, {
        getLegend: () => legend,
        async provideDocumentRangeSemanticTokens(model, { startLineNumber, endLineNumber }) {
            const tokens = await tokensOf(model, startLineNumber - 1, endLineNumber - 1).catch(() => null);
            return tokens && { data: relativeTokens(tokens) };
        },
    });
}
