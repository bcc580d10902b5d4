import type { Meaning, ScopedDeclarations } from "../../../language/parseClient.ts";
import { monaco, type Model } from "../monaco.ts";

interface NameReader {
    meaningAt: (model: Model, offset: number) => Promise<Meaning | null>;
    /** Returns the exact declarations, for languages that support it. */
    declarationsAt: (model: Model, offset: number) => Promise<ScopedDeclarations | null>;
    /** Returns what the connected database knows about a name. `path` includes the parts before its dots. */
    inDatabase: (model: Model, offset: number, path: string[]) => Promise<string | undefined>;
}

const columnsOf = (columns: ScopedDeclarations["tableVariables"][number]["columns"]): string =>
    columns.map(({ name, typeText = "" }) => `    ${name} ${typeText}`.trimEnd()).join(",\n");

/** Returns the declaration of a name in the script. */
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

const names = /(?:[\w$#\u0080-\uFFFF]+|"[^"]+"|\[[^\]]+\]|`[^`]+`)(?:\.(?:[\w$#\u0080-\uFFFF]+|"[^"]+"|\[[^\]]+\]|`[^`]+`))*/g;

/** In UTF-16 units, in both directions. On a long line of brackets, the pattern takes quadratic time. */
const farthest = 500;

/** Returns the name at a place in a line, from its first part to the one at that place. */
function wholeName(whole: string, place: number): { path: string[] } | undefined {
    const at = Math.min(place, farthest);
    const line = whole.slice(place - at, place + farthest);
    const found = [...line.matchAll(names)].find(({ index, 0: name }) => index <= at && at <= index + name.length);
    const end = found && line.slice(at).search(/[^\w$#\u0080-\uFFFF]/);
    const text = found && line.slice(found.index, end! < 0 ? undefined : at + end!);
    return text ? { path: text.split(".").map((part) => part.replace(/^["[`]|["\]`]$/g, "")) } : undefined;
}

/** Shows the type of a declared name when the mouse rests on it. */
export function explainNames(languageId: string, { meaningAt, declarationsAt, inDatabase }: NameReader): void {
    monaco.languages.registerHoverProvider(languageId, {
        async provideHover(model, position) {
            const offset = model.getOffsetAt(position);
            const named = wholeName(model.getLineContent(position.lineNumber), position.column - 1);
            const [meaning, declarations] = await Promise.all([meaningAt(model, offset), declarationsAt(model, offset)]).catch(() => [
                null,
                null,
            ]);
            if (!meaning || meaning.kind === "table") {
                const known = named && !model.isDisposed() && (await inDatabase(model, offset, named.path).catch(() => undefined));
                if (known) {
                    return { contents: [{ value: `\`\`\`${languageId}\n${known}\n\`\`\`` }] };
                }
            }
            if (!meaning || model.isDisposed()) {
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
