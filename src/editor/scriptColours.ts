import { tokenKinds, type TokenKind } from "../../language/tokens.ts";
import { monaco, type Model } from "./monaco.ts";

/** The names that the editor's theme has for the kinds of tokens. */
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

/** Tokens as the editor wants them: each row counted from that of the token before, and each column on the same row. */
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

/** Colours what can be seen of a script by the tokens on those rows. Without them it keeps the colours that it has. */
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
