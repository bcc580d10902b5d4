// The columns of indexes and keys as editable texts.
import { renamedIn } from "../../backend/table-designer/columnsInSql.ts";
import { noOptions, type ForeignKey, type IndexPart, type Options } from "../../backend/metaInfo/schemaModel.ts";
import type { EngineId } from "../../language/engines.ts";
import { typedExpression, unwrapped } from "../../language/expressions.ts";
import { columnName, idsByName, namesById, type Draft } from "./designDraft.ts";
import { nameAmong, readName, splitOutside, writtenName } from "./writtenNames.ts";

/** Returns an expression as users read it. In the draft, it refers to columns by their ids. */
export const shownSql = (draft: Draft, engine: EngineId, expression: string): string =>
    unwrapped(engine, renamedIn(engine, expression, namesById(draft)));

/** Returns the typed expression as the draft stores it. */
export const typedSql = (draft: Draft, engine: EngineId, text: string): string =>
    renamedIn(engine, typedExpression(engine, text), idsByName(draft));

/**
 * Dropped columns are left out, so no typed key or index can refer to them.
 */
const columnsNow = (draft: Draft): { id: string; name: string }[] =>
    draft.columns.filter(({ isDropped }) => !isDropped).map(({ id, now }) => ({ id, name: now.name }));

/**
 * Turns a typed column name into the id that the draft stores. Because keys hold ids, they follow
 * a column when it is renamed.
 */
function columnId(draft: Draft, typed: string): string {
    const columns = columnsNow(draft);
    const found = nameAmong(
        columns.map(({ name }) => name),
        readName(typed),
    );
    if (found === undefined) {
        throw new Error(`This table has no column ${typed === "" ? "without a name" : typed}.`);
    }
    return columns.find(({ name }) => name === found)!.id;
}

export const columnNames = (draft: Draft): string[] => columnsNow(draft).map(({ name }) => writtenName(name));

export const columnsText = (draft: Draft, ids: readonly string[]): string => ids.map((id) => writtenName(columnName(draft, id))).join(", ");

/**
 * The reverse of columnsText. One unknown name throws, so the whole text is refused.
 */
export const readColumns = (draft: Draft, text: string): string[] => splitOutside(text, ",").map((typed) => columnId(draft, typed));

/** What may follow a column of an index, from the last keyword to the first. */
const endings: { option?: string; only?: EngineId[]; form: RegExp; written: (value: string) => string }[] = [
    { option: "nulls", only: ["pgsql"], form: /\s+nulls\s+(first|last)$/i, written: (value) => ` nulls ${value}` },
    { form: /\s+(asc|desc)$/i, written: () => " desc" },
    { option: "opclass", only: ["pgsql"], form: /\s+([\w."]+_ops)$/i, written: (value) => ` ${value}` },
    { option: "collate", only: ["pgsql", "sqlite"], form: /\s+collate\s+((?:[\w.]|"[^"]+")+)$/i, written: (value) => ` collate ${value}` },
    { option: "length", only: ["mysql"], form: /\s*\((\d+)\)$/, written: (value) => `(${value})` },
];

/**
 * The endings are listed from last to first, so they are reversed for writing. A descending column
 * "name" with nulls "last" becomes "name desc nulls last". Options without an entry there, such as
 * "include", don't appear in the text.
 */
function partText(draft: Draft, engine: EngineId, { column, isExpression, descending, options }: IndexPart): string {
    const behind = endings
        .toReversed()
        .map(({ option, written }) => {
            // The entry without an option stands for the direction. Ascending is the default and
            // writes nothing.
            const value = option === undefined ? (descending ? "desc" : undefined) : options[option];
            return value === undefined ? "" : written(value);
        })
        .join("");
    return (isExpression ? renamedIn(engine, column, namesById(draft)) : writtenName(columnName(draft, column))) + behind;
}

/**
 * Takes the endings off the text from right to left and reads what remains. In PostgreSQL,
 * "lower(name) desc nulls last" first loses " nulls last", then " desc", and leaves the expression
 * "lower(name)".
 */
function readPart(draft: Draft, engine: EngineId, text: string): IndexPart {
    let rest = text;
    let descending = false;
    const options: Record<string, string> = {};
    // Each form matches only at the end of the text, so the order of the list matters. Endings of
    // other engines stay in place: "name(10)" is a column with length 10 in MySQL, but an
    // expression elsewhere.
    for (const { option, form } of endings.filter(({ only }) => only?.includes(engine) ?? true)) {
        const [ending, value = ""] = form.exec(rest) ?? [];
        if (ending !== undefined) {
            // A match has at least one character. A length of 0 would make this slice return an
            // empty text.
            rest = rest.slice(0, -ending.length);
            if (option === undefined) {
                descending = value.toLowerCase() === "desc";
            } else {
                options[option] = value;
            }
        }
    }
    const behind: Options = Object.keys(options).length > 0 ? options : noOptions;
    // A leading quote marks a column name, so "a-b" in double quotes is a column, while a-b
    // without them is an expression. The second test is for texts such as "(a)", which have no
    // operator or further bracket after the first character.
    if (/^[^"`[].*[(+\-*/|:]/s.test(rest) || rest.startsWith("(")) {
        return { column: typedSql(draft, engine, rest), isExpression: true, descending, options: behind };
    }
    return { column: columnId(draft, rest), isExpression: false, descending, options: behind };
}

/**
 * Only the presence of the option counts, not its value.
 */
const isIncluded = ({ options }: IndexPart): boolean => "include" in options;

/** Returns the columns by which an index finds rows, or with `included`, those that it only stores. */
export const partsText = (draft: Draft, engine: EngineId, parts: readonly IndexPart[], included = false): string =>
    parts
        .filter((part) => isIncluded(part) === included)
        .map((part) => partText(draft, engine, part))
        .join(", ");

/**
 * An index keeps both kinds of columns in one list, but a text covers only one kind. The other
 * kind is taken over from "before", and the included columns come last in either case: with "b"
 * included, typing "c" over "a" gives c, b.
 */
export function readParts(draft: Draft, engine: EngineId, before: readonly IndexPart[], text: string, included = false): IndexPart[] {
    const others = before.filter((part) => isIncluded(part) !== included);
    const typed = splitOutside(text, ",").map((written): IndexPart => {
        // An unchanged column keeps the options that its text doesn't show.
        const known = before.find((part) => isIncluded(part) === included && partText(draft, engine, part) === written);
        // An included column gets no other options, so endings typed after it, such as a
        // collation, are not kept.
        return known ?? (included ? { ...readPart(draft, engine, written), options: { include: "" } } : readPart(draft, engine, written));
    });
    return included ? [...others, ...typed] : [...typed, ...others];
}

/** The schema is included only if it isn't the table's own. */
export const tablePath = (draft: Pick<Draft, "schema">, schema: string, name: string): string =>
    `${schema === draft.schema || schema === "" ? "" : `${writtenName(schema)}.`}${writtenName(name)}`;

type Target = Pick<ForeignKey, "targetSchema" | "targetTable" | "targetColumns">;

/**
 * A key to its own table stores the table's name in the database, not the new name in the draft.
 * If the draft renames orders to sales, the target remains orders and is shown as sales.
 */
const isOwn = (draft: Draft, { targetSchema, targetTable }: Target): boolean =>
    targetTable === (draft.before?.name ?? draft.name) && targetSchema === draft.schema;

export function targetText(draft: Draft, key: Target): string {
    if (key.targetTable === "") {
        return "";
    }
    const isSelf = isOwn(draft, key);
    // Within its own table a key holds column ids, for other tables plain names. Both this
    // function and readTarget must tell the two apart in the same way.
    const columns = isSelf ? columnsText(draft, key.targetColumns) : key.targetColumns.map(writtenName).join(", ");
    return `${tablePath(draft, key.targetSchema, isSelf ? draft.name : key.targetTable)}${columns === "" ? "" : ` (${columns})`}`;
}

/** Reads `sales.Customer (Id)`. Without columns, the key refers to the other table's primary key. */
export function readTarget(draft: Draft, text: string): Target {
    // Without brackets the pattern doesn't match, and the defaults make the whole text the path.
    // Quoted names may contain brackets themselves.
    const [, path = text, columns = ""] = /^((?:"[^"]*"|[^"(])*?)\s*\(((?:"[^"]*"|[^"()])*)\)$/.exec(text) ?? [];
    const names = splitOutside(path, ".").map(readName);
    if (names.length > 2 || names.includes("")) {
        throw new Error(`"${text}" doesn't name a table. Write it as Customer (Id).`);
    }
    // A single name means the table's own schema. Three parts, as in a.b.c, have been refused
    // above.
    const [targetSchema = "", targetTable = ""] = names.length === 2 ? names : [draft.schema, ...names];
    // Users type the name that they see, so this compares with the draft's name, while isOwn
    // compares with the stored one. For an existing table, the result then holds its old name
    // again.
    const isSelf = targetTable === draft.name && targetSchema === draft.schema;
    return {
        targetSchema,
        targetTable: isSelf && draft.before ? draft.before.name : targetTable,
        targetColumns: isSelf ? readColumns(draft, columns) : splitOutside(columns, ",").map(readName),
    };
}
