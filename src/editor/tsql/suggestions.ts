/*
 * Turns the declarations in scope into completion items. They carry no range, as that depends on
 * the word at the cursor and is added by the caller.
 */
import type { ScopedDeclarations } from "../../../language/parseClient.ts";
import { monaco } from "../monaco.ts";

type Suggestion = Omit<monaco.languages.CompletionItem, "range">;

const { CompletionItemKind } = monaco.languages;

const suggest = (label: string, kind: monaco.languages.CompletionItemKind, description: string): Suggestion => ({
    label: { label, description },
    insertText: label,
    kind,
});

export function suggestionsFor({ variables, cursors, tableVariables }: ScopedDeclarations): Suggestion[] {
    return [
        ...variables.map(({ name, typeText }) => suggest(name, CompletionItemKind.Variable, typeText)),
        ...cursors.map(({ name }) => suggest(name, CompletionItemKind.Event, "cursor")),
        ...tableVariables.flatMap(({ name: table, columns }) => [
            suggest(table, CompletionItemKind.Struct, "table"),
            ...columns.map(({ name, typeText = "" }) => suggest(name, CompletionItemKind.Field, `${typeText} ${table}`.trim())),
        ]),
    ];
}
