import type { Meaning, ScopedDeclarations } from "../../../language/parseClient.ts";
import { monaco, type Model } from "../monaco.ts";

interface NameReader {
    meaningAt: (model: Model, offset: number) => Promise<Meaning | null>;
    /** Exact, where the language has such a reader. */
    declarationsAt: (model: Model, offset: number) => Promise<ScopedDeclarations | null>;
}

const columnsOf = (columns: ScopedDeclarations["tableVariables"][number]["columns"]): string =>
    columns.map(({ name, typeText = "" }) => `    ${name} ${typeText}`.trimEnd()).join(",\n");

/** What a script declares under a name. */
function declared({ variables, cursors, tableVariables }: ScopedDeclarations, name: string): string | undefined {
    const isNamed = (declaration: { name: string }): boolean => declaration.name.toUpperCase() === name.toUpperCase();
    const variable = variables.find(isNamed);
    const cursor = cursors.find(isNamed);
    const table = tableVariables.find(isNamed);
    if (table) {
        return `${table.name} TABLE (\n${columnsOf(table.columns)}\n)`;
    }
    return cursor
        ? `${cursor.name} ${Object.values(cursor.options).join(" ").toUpperCase()} CURSOR`.replace("  ", " ")
        : variable && `${variable.name} ${variable.typeText}`;
}

/** Tells the type of a name that the script declares, when the mouse rests on it. */
export function explainNames(languageId: string, { meaningAt, declarationsAt }: NameReader): void {
    monaco.languages.registerHoverProvider(languageId, {
        async provideHover(model, position) {
            const offset = model.getOffsetAt(position);
            const [meaning, declarations] = await Promise.all([meaningAt(model, offset), declarationsAt(model, offset)]).catch(() => [
                null,
                null,
            ]);
            if (!meaning) {
                return null;
            }
            const { start, end, kind, name, type } = meaning;
            const told =
                (kind === "variable" && declarations && declared(declarations, name)) || `${name}${kind === "table" ? " =" : ""} ${type}`;
            return {
                contents: [{ value: `\`\`\`${languageId}\n${told}\n\`\`\`` }],
                range: monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end)),
            };
        },
    });
}
