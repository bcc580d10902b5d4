import type { CanonicalType } from "../../backend/cross-engine/canonicalType.ts";
import type { FileColumn, FileForm, FilePlan } from "../../backend/data-import/importTypes.ts";
import type { FileSeen, GuessedColumn, OfferedType } from "../../backend/data-import/requests.ts";
import { isComputed, type Column, type ObjectName, type SchemaObject } from "../../backend/metaInfo/schemaModel.ts";
import type { EngineId } from "../../language/engines.ts";
import { pathInSql, quotedName, shortName } from "../../language/sqlNames.ts";
import type { ColumnChoice, ImportState } from "./importState.ts";

/** A column of an existing table. */
export interface TableColumn {
    name: string;
    /** The type as the server writes it. */
    written: string;
    type: CanonicalType;
    takesNull: boolean;
    /** Whether the table can fill the column if the file has no value for it. */
    hasValue: boolean;
    /** Whether the column is computed, so that nobody can write to it. */
    isComputed: boolean;
}

/** Whether a column's type is this user-defined one. Not every server quotes the names of types only when necessary. */
export const isOwnType = (engine: EngineId, { kind, schema, name }: ObjectName, type: string): boolean =>
    kind === "type" && [pathInSql(engine, schema, name), `${quotedName(engine, schema)}.${quotedName(engine, name)}`].includes(type);

/** The server's own type that a user-defined one is based on. Its values are written in the same way. */
export function baseType(engine: EngineId, type: string, ownTypes: readonly SchemaObject[]): string {
    const own = ownTypes.find((object) => isOwnType(engine, object, type));
    return own?.kind === "type" && own.body.form === "domain" ? own.body.base : type;
}

export const tableColumn = (engine: EngineId, column: Column, canonical: TableColumn["type"]): TableColumn => ({
    name: column.name,
    written: column.type,
    type: canonical,
    takesNull: column.nullable,
    hasValue: column.value.from !== "nothing",
    // Other servers accept an import's own numbers even if they refuse them in other statements.
    isComputed: isComputed(engine, column) || (engine === "oracle" && column.value.from === "identity" && column.value.always),
});

/** One of the file's columns, and what becomes of it. */
export interface PlannedColumn {
    from: number;
    guess: GuessedColumn;
    /** The plan for the column; missing if it isn't imported. */
    column?: FileColumn;
    /** Its type as the server writes it. */
    written: string;
    /** The types that it could have in a new table. */
    offered: readonly OfferedType[];
}

/** The unit that a row's number counts. */
export const rowPlaces = { delimited: "Line", json: "Object", xlsx: "Row" } as const satisfies Record<FileForm["kind"], string>;

/** In MySQL, each row has about 8000 bytes for numbers and texts of up to 63 characters, whatever their real length. */
const mostShortTexts = 30;
const longText = 256;

/** Returns the columns' types as the engine can store them in one table. Long texts are stored elsewhere. */
export function typesTogether(engine: EngineId, columns: readonly GuessedColumn[]): Pick<GuessedColumn, "type" | "isUtc">[] {
    const isWide = engine === "mysql" && columns.filter(({ type }) => type.kind === "text").length > mostShortTexts;
    return columns.map(({ type, isUtc }) => ({
        type: isWide && type.kind === "text" ? { ...type, length: Math.max(type.length ?? 0, longText) } : type,
        isUtc,
    }));
}

/** Returns a name in the style of the engine's tables. */
export function proposedName(engine: EngineId | undefined, text: string, otherwise: string): string {
    const words = engine === "pgsql" || engine === "oracle" ? text.replaceAll(/(\p{Ll})(\p{Lu})/gu, "$1_$2") : text;
    const name = shortName(
        words
            .normalize()
            .replaceAll(/[^\p{L}\p{N}_]+/gu, "_")
            .replaceAll(/^_+|_+$/g, ""),
    );
    const cased = engine === "pgsql" ? name.toLowerCase() : engine === "oracle" ? name.toUpperCase() : name;
    return cased || otherwise;
}

/** Returns unique names for the columns of a new table. */
function proposedNames(engine: EngineId | undefined, columns: readonly GuessedColumn[]): string[] {
    const taken = new Set<string>();
    return columns.map(({ name }, at) => {
        const proposed = proposedName(engine, name, engine === "oracle" ? `COLUMN_${at + 1}` : `column_${at + 1}`);
        let free = proposed;
        for (let count = 2; taken.has(free.toLowerCase()); count++) {
            free = `${proposed}_${count}`;
        }
        taken.add(free.toLowerCase());
        return free;
    });
}

/** Whether the file's column has no values. */
const isEmpty = ({ type }: GuessedColumn): boolean => type.kind === "text" && type.length === 0;

const plainName = (name: string): string => name.toLowerCase().replaceAll(/[^\p{L}\p{N}]/gu, "");

/**
 * Returns the table's column of the same name for each of the file's columns. If the file has no names, columns are matched by their order.
 * Such a file may have values for the computed columns, too.
 */
function matchedNames(columns: readonly GuessedColumn[], table: readonly TableColumn[], hasNames: boolean): (string | undefined)[] {
    const writable = table.filter(({ isComputed }) => !isComputed).map(({ name }) => name);
    if (!hasNames) {
        const all = table.map(({ name, isComputed }) => (isComputed ? undefined : name));
        return columns.map((_, at) => (columns.length === table.length ? all : writable)[at]);
    }
    // Exact names come first: a table may have both line1 and line_1.
    const free = new Set(writable);
    const exact = columns.map(({ name }) => (free.delete(name) ? name : undefined));
    const similar = new Map([...free].map((name) => [plainName(name), name]));
    return columns.map(({ name }, at) => {
        if (exact[at] !== undefined) {
            return exact[at];
        }
        const found = similar.get(plainName(name));
        similar.delete(plainName(name));
        return found;
    });
}

export const isTime = ({ kind }: CanonicalType): boolean => kind === "date" || kind === "timestamp";
export const isText = ({ kind }: CanonicalType): boolean => kind === "text" || kind === "other";
export const isNumber = ({ column }: PlannedColumn): boolean =>
    column !== undefined && (column.type.kind === "integer" || column.type.kind === "decimal" || column.type.kind === "float");

function plannedColumn(
    from: number,
    guess: GuessedColumn,
    into: string | undefined,
    type: CanonicalType,
    choice: ColumnChoice,
    dayFirst: boolean | undefined,
    takesNull: boolean,
): FileColumn | undefined {
    if (into === undefined) {
        return undefined;
    }
    // If the column's values leave the order open, the user's answer applies.
    const order = guess.dayFirst ?? dayFirst;
    const nullWord = choice.hasNullWord === false ? undefined : guess.nullWord;
    return {
        name: into,
        type,
        from,
        // If the column doesn't accept NULL, a missing text can only become an empty one.
        empty: choice.empty ?? (takesNull ? guess.empty : "text"),
        ...(nullWord !== undefined && { nullWord }),
        ...(!takesNull && { isRequired: true }),
        ...(order !== undefined && isTime(type) && { dayFirst: order }),
        ...(guess.isYearFirst && isTime(type) && { isYearFirst: true }),
        ...(guess.currency !== undefined && { currency: guess.currency }),
        ...(guess.decimalComma !== undefined && { decimalComma: guess.decimalComma }),
    };
}

/**
 * The user's settings for one of the file's columns. They belong to its name, since a corrected file may have its columns in another order.
 */
export function choiceOf(choices: ImportState["columns"], columns: readonly Pick<GuessedColumn, "name">[], from: number): ColumnChoice {
    const { name } = columns[from]!;
    const own = choices[from];
    if (own && (name === "" || !own.of || own.of === name)) {
        return own;
    }
    const moved = Object.entries(choices).find(([at, { of }]) => of && of === name && columns[Number(at)]?.name !== name);
    return moved?.[1] ?? {};
}

/** Returns what becomes of the file's columns, from the guesses and the user's changes. */
export function plannedColumns(
    { columns: choices, dayFirst }: ImportState,
    { columns, form }: Pick<FileSeen, "columns" | "form">,
    engine: EngineId | undefined,
    offered: readonly (readonly OfferedType[])[],
    table: readonly TableColumn[] | undefined,
): PlannedColumn[] {
    const hasNames = form.kind === "json" || form.hasNames;
    const names = table ? matchedNames(columns, table, hasNames) : proposedNames(engine, columns);
    /**
     * Whether a column without values is left out: if it has no name either, or if the table fills the required column itself, for example
     * by counting.
     */
    const isNeedless = (at: number): boolean => {
        const { name } = columns[at]!;
        const target = table?.find((column) => column.name === names[at]);
        return isEmpty(columns[at]!) && (target ? !target.takesNull && target.hasValue : name === "");
    };
    return columns.map((guess, from) => {
        const choice = choiceOf(choices, columns, from);
        const proposed = choice.type === undefined && isNeedless(from) ? undefined : names[from];
        const into = choice.into === undefined ? proposed : (choice.into ?? undefined);
        const own = offered[from] ?? [];
        const target = table?.find(({ name }) => name === into);
        // The type may have been chosen for another engine, and this one may not offer it.
        const offer = own.find(({ type }) => JSON.stringify(type) === JSON.stringify(choice.type)) ?? own[0];
        const { type, written } = target ?? offer ?? { type: guess.type, written: "" };
        const isThere = !table || target !== undefined;
        return {
            from,
            guess,
            written,
            offered: own,
            column: isThere ? plannedColumn(from, guess, into, type, choice, dayFirst, target?.takesNull ?? true) : undefined,
        };
    });
}

/** The table's columns that need a value but get none. */
export const missingColumns = (table: readonly TableColumn[], planned: readonly PlannedColumn[]): string[] =>
    table
        .filter(({ name, takesNull, hasValue, isComputed }) => {
            const isFilled = planned.some(({ column }) => column?.name === name);
            return !takesNull && !hasValue && !isComputed && !isFilled;
        })
        .map(({ name }) => name);

/** Returns a table column that two of the file's columns would go into. */
export function doubledColumn(planned: readonly PlannedColumn[]): string | undefined {
    const names = planned.flatMap(({ column }) => column?.name ?? []);
    return names.find((name, at) => names.indexOf(name) !== at);
}

/** The import in the form that the back end expects. */
export const filePlan = (file: string, { size, modified, form, decimalComma }: FileSeen, columns: readonly PlannedColumn[]): FilePlan => ({
    file,
    size,
    ...(modified !== undefined && { modified }),
    form,
    decimalComma,
    columns: columns.flatMap(({ column }) => column ?? []),
});

/** If all dates could be read either way, the same rows fit whichever the user chooses. So the check needn't wait for the answer. */
export const checkedPlan = (file: string, seen: FileSeen, columns: readonly PlannedColumn[]): FilePlan =>
    filePlan(
        file,
        seen,
        columns.map((planned) =>
            planned.column && planned.guess.openDate !== undefined
                ? { ...planned, column: { ...planned.column, dayFirst: true } }
                : planned,
        ),
    );
