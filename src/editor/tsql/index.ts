import { monaco } from "../monaco.ts";
import { startParser } from "../sql/parser.ts";
import { suggestionsFor } from "./suggestions.ts";

/** The variable, cursor or column name that ends at the cursor, its at sign included. */
const nameBeforeCursor = /[\p{L}\p{N}_@#$]*$/u;

/** Checks T-SQL scripts and offers what their declarations bring into scope at the cursor. */
export async function startTsql(languageId: string): Promise<void> {
    const { parser, bringUpToDate } = startParser(languageId, "mssql");
    monaco.languages.registerCompletionItemProvider(languageId, {
        triggerCharacters: ["@"],
        async provideCompletionItems(model, position) {
            const [name] = nameBeforeCursor.exec(model.getLineContent(position.lineNumber).slice(0, position.column - 1))!;
            const declarations = await parser.declarationsAt(bringUpToDate(model), model.getOffsetAt(position)).catch(() => null);
            const range = monaco.Range.fromPositions(position.delta(0, -name.length), position);
            // Where none of them fits, the editor offers the words of the script.
            const fitting = declarations
                ? suggestionsFor(declarations).filter(({ insertText }) => insertText.toLowerCase().includes(name.toLowerCase()))
                : [];
            return { suggestions: fitting.map((suggestion) => ({ ...suggestion, range })), incomplete: true };
        },
    });
}
