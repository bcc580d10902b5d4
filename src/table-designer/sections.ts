// The sections of a table as the designer's grids show and change them. Each cell is a text.
import { noOptions, type Check, type Column, type ForeignKey, type Index, type Options } from "../../backend/metaInfo/schemaModel.ts";
import type { DesignerOffers } from "../../backend/table-designer/designTypes.ts";
import { renamedParts } from "../../backend/table-designer/columnsInSql.ts";
import type { EngineId } from "../../language/engines.ts";
import { formatColumnDataType } from "../pieces/formatColumnDataType.ts";
import { defaultChoices, defaultText, withDefault } from "./columnDefault.ts";
import { addPart, idsByName, isGone, namesById, setPart, type Draft, type DraftRow, type ListName, type Parts } from "./designDraft.ts";
import { columnNames, columnsText, partsText, readColumns, readParts, readTarget, shownSql, targetText, typedSql } from "./keyText.ts";
import { storedName } from "./writtenNames.ts";

export type SectionId = "columns" | "keys" | "indexes" | "checks";

/** A row of a section. One section may show parts from several lists. */
export interface Entry {
    list: ListName;
    row: DraftRow<Parts[ListName]>;
}

/** What a cell needs besides its own part. */
export interface Surroundings {
    draft: Draft;
    engine: EngineId;
    offers?: DesignerOffers;
    /** The other tables of the database, as a foreign key refers to them. */
    tables: readonly string[];
}

/**
 * Translates one value of a part to text and back. `read` needs only the part, but `write` gets
 * the whole entry, because storing the result takes the list and the row's id too. The old draft
 * is left as it is: callers must use the returned one.
 */
export interface Cell {
    title: string;
    read(part: Parts[ListName], around: Surroundings): string;
    /** Returns the draft with a new text in the cell, or throws what is wrong with the text. Missing if the cell can't be edited. */
    write?(around: Surroundings, entry: Entry, text: string): Draft;
    /** Returns why this particular cell can't be changed. */
    whyFixed?(entry: Entry): string | undefined;
    /** Suggested values. Others can still be typed. */
    choices?(around: Surroundings, part: Parts[ListName]): readonly string[];
    /** For a cell that is either on or off: its text when it is on. */
    on?: string;
    /** Whether a choice completes the last name in a list. */
    isList?: boolean;
}

/**
 * A view of the draft rather than a list of its own. "Keys" and "Indexes" both draw on
 * `draft.indexes`, so a section can't be equated with a `ListName`.
 */
export interface Section {
    id: SectionId;
    title: string;
    /** The label of the command that adds a row. */
    adds: string;
    nothing: string;
    /**
     * Depends on the draft too, because some cells appear only if a column uses them.
     */
    cells(engine: EngineId, draft: Draft): Cell[];
    entries(draft: Draft): Entry[];
    /** Adds an empty part and returns its id. */
    add(draft: Draft, place?: number): { draft: Draft; id: string };
}

/**
 * The form in which cells for a single list are written. Here `write` returns just the new part,
 * and `cellOf` puts it into the draft.
 */
interface Typed<List extends ListName> {
    title: string;
    on?: string;
    isList?: boolean;
    read(part: Parts[List], around: Surroundings): string;
    write?(part: Parts[List], text: string, around: Surroundings): Parts[List];
    choices?(around: Surroundings, part: Parts[List]): readonly string[];
}

/** Returns a cell for parts that all belong to one list. */
const cellOf = <List extends ListName>(list: List, { read, write, choices, ...cell }: Typed<List>): Cell => ({
    ...cell,
    // The cast holds only while the cell is used with rows of its own list. Where a section mixes
    // lists, the cell has to check the part first, as `foreignCell` does.
    read: (part, around) => read(part as Parts[List], around),
    ...(write && {
        // The key is added only if there is something to write with, since a cell without `write`
        // can't be edited.
        write: (around: Surroundings, { row }: Entry, text: string): Draft =>
            setPart(around.draft, list, row.id, write(row.now as Parts[List], text, around)),
    }),
    ...(choices && { choices: (around: Surroundings, part: Parts[ListName]) => choices(around, part as Parts[List]) }),
});

/**
 * Each row carries its list along, so that a later write or check knows where the row belongs.
 */
const entriesOf = (draft: Draft, list: ListName): Entry[] => (draft[list] as DraftRow<Parts[ListName]>[]).map((row) => ({ list, row }));

/**
 * An empty value removes the option instead of storing an empty text: `{ collate: "NOCASE" }` with
 * "" becomes `{}`. This matters because `columnCells` asks whether "check" is present at all. The
 * given options aren't changed, so a shared object such as `noOptions` stays empty.
 */
function withOption(options: Options, word: string, value: string): Options {
    const { [word]: _, ...others } = options;
    return value === "" ? others : { ...others, [word]: value };
}

export const hasComments: Record<EngineId, boolean> = { mssql: true, mysql: true, oracle: true, pgsql: true, sqlite: false };
const hasCollations: Record<EngineId, boolean> = { mssql: true, mysql: true, oracle: false, pgsql: true, sqlite: true };
/**
 * Only suggestions, so an engine without an entry still accepts typed names. The double quotes
 * belong to the PostgreSQL values.
 */
const usualCollations: Partial<Record<EngineId, string[]>> = { sqlite: ["NOCASE", "RTRIM", "BINARY"], pgsql: ['"C"', '"und-x-icu"'] };

/** Oracle counts lengths in bytes or in characters, and a short name wouldn't show which. */
const typeText = (engine: EngineId, type: string): string => (engine === "oracle" ? type : formatColumnDataType(engine, type));

/**
 * The number of cells varies: six for mssql, five for sqlite, which has no comments, and one more
 * as soon as a column has a check of its own. Find a cell by its title, not by a fixed position.
 */
const columnCells = (engine: EngineId, draft: Draft): Cell[] => [
    cellOf("columns", {
        title: "Column",
        read: ({ name }) => name,
        write: (column, typed) => ({ ...column, name: storedName(engine, typed) }),
    }),
    cellOf("columns", {
        title: "Type",
        read: ({ type }) => typeText(engine, type),
        write(column, typed, { offers }) {
            // Turns the shown text back into the full type. The column's own type is tried first,
            // so entering the same text again keeps it even if another type is shown alike. A text
            // that matches none is taken as typed.
            const known = [column.type, ...(offers?.types ?? [])].find((type) => typeText(engine, type) === typed);
            return { ...column, type: known ?? typed };
        },
        choices: ({ offers }) => offers?.types.map((type) => typeText(engine, type)) ?? [],
    }),
    cellOf("columns", {
        title: "NULL",
        on: "allowed",
        read: ({ nullable }) => (nullable ? "allowed" : ""),
        // Any text other than an empty one switches the cell on.
        write: (column, text) => ({ ...column, nullable: text !== "" }),
    }),
    cellOf("columns", {
        title: "Default",
        // The draft's expressions refer to columns by id, so a renamed column needs no change in
        // them. They are given the current names just before they are shown.
        read: (column, { draft }) => defaultText(engine, renamedParts(engine, namesById(draft)).column(column)),
        write(column, text, { draft }) {
            // The user's text contains names, so the column is first brought into its shown form,
            // then given the new default, and only then turned back to ids. Without the last step,
            // a later renaming would miss the reference.
            const shown = renamedParts(engine, namesById(draft)).column(column);
            return renamedParts(engine, idsByName(draft)).column(withDefault(engine, shown, text));
        },
        choices: ({ offers }) => defaultChoices(engine, offers?.valuesFrom ?? []),
    }),
    ...(hasCollations[engine]
        ? [
              cellOf("columns", {
                  title: "Collation",
                  read: ({ options }) => options["collate"] ?? "",
                  write: (column, text) => ({ ...column, options: withOption(column.options, "collate", text) }),
                  choices: () => usualCollations[engine] ?? [],
              }),
          ]
        : []),
    // MariaDB distinguishes a column's own checks from the table's.
    ...(draft.columns.some(({ now, before = now }) => "check" in now.options || "check" in before.options)
        ? [
              cellOf("columns", {
                  title: "Check",
                  // If the column had a check before, the cell remains after its text is cleared,
                  // because the earlier version of the part still has the option.
                  read: ({ options }, { draft }) => shownSql(draft, engine, options["check"] ?? ""),
                  write: (column, text, { draft }) => ({
                      ...column,
                      options: withOption(column.options, "check", typedSql(draft, engine, text)),
                  }),
              }),
          ]
        : []),
    ...(hasComments[engine]
        ? [
              cellOf("columns", {
                  title: "Comment",
                  read: ({ comment }) => comment,
                  write: (column, comment) => ({ ...column, comment }),
              }),
          ]
        : []),
];

const keyKinds = ["primary key", "unique key", "foreign key"] as const;
/**
 * All empty parts share the same `noOptions`, so options must be replaced as a whole and never
 * changed in place.
 */
const emptyIndex = (role: Index["role"]): Index => ({ name: "", named: false, role, parts: [], options: noOptions });
/**
 * An empty `onDelete` or `onUpdate` is how "no action" is stored; see `actionCell`.
 */
const emptyForeignKey: ForeignKey = {
    name: "",
    named: false,
    columns: [],
    targetSchema: "",
    targetTable: "",
    targetColumns: [],
    onDelete: "",
    onUpdate: "",
    options: noOptions,
};

/**
 * Goes by the presence of the field, not its value, so a new foreign key with an empty target is
 * recognized too.
 */
const isForeign = (part: Parts[ListName]): part is ForeignKey => "targetTable" in part;
/**
 * Counts primary and unique keys as keys. A unique index isn't one, although it also forbids
 * duplicates.
 */
const isKey = ({ role }: Index): boolean => role !== "index" && role !== "unique index";

const isPrimary = ({ row }: Entry): boolean => (row.now as Index).role === "primary key";

/** Changes the kind of a new key, which may move it to the other list. */
function setKeyKind(draft: Draft, { list, row }: Entry, kind: string): Draft {
    // Expects lower case, which the "Key" cell provides.
    if (!keyKinds.includes(kind as (typeof keyKinds)[number])) {
        throw new Error(`A key can be a ${new Intl.ListFormat("en", { type: "disjunction" }).format(keyKinds)}.`);
    }
    // Only the columns are carried over, since a foreign key has no sort directions or options for
    // each column.
    const columns = isForeign(row.now) ? row.now.columns : (row.now as Index).parts.map(({ column }) => column);
    const { name, named } = row.now as Index;
    // The row leaves its list and is appended to the end of the target list, even if that is the
    // same one. It keeps its id, so whatever refers to the row by id still finds it. It gets no
    // `before`, which is why `whyFixed` keeps existing keys away from here.
    const rest = { ...draft, [list]: (draft[list] as DraftRow<Parts[ListName]>[]).filter(({ id }) => id !== row.id) };
    if (kind === "foreign key") {
        return { ...rest, foreignKeys: [...rest.foreignKeys, { id: row.id, now: { ...emptyForeignKey, name, named, columns } }] };
    }
    const parts = columns.map((column) => ({ column, isExpression: false, descending: false, options: noOptions }));
    const now = { ...emptyIndex(kind as Index["role"]), name, named, parts };
    return { ...rest, indexes: [...rest.indexes, { id: row.id, now }] };
}

/** What each engine can do besides refusing the change. */
const actions: Record<EngineId, readonly string[]> = {
    mssql: ["cascade", "set null", "set default"],
    mysql: ["cascade", "set null", "restrict"],
    oracle: ["cascade", "set null"],
    pgsql: ["cascade", "set null", "set default", "restrict"],
    sqlite: ["cascade", "set null", "set default", "restrict"],
};

/**
 * The "Keys" section shows index rows and foreign keys in one grid. For the former, these cells
 * are empty and explain why they can't be changed.
 */
const foreignCell = (title: string, { read, write, choices }: Omit<Typed<"foreignKeys">, "title">): Cell => ({
    ...cellOf("foreignKeys", { title, read: (key, around) => (isForeign(key) ? read(key, around) : ""), write, choices }),
    whyFixed: ({ list }) => (list === "foreignKeys" ? undefined : "Only a foreign key has this."),
});

const actionCell = (title: string, field: "onDelete" | "onUpdate"): Cell =>
    foreignCell(title, {
        read: (key) => key[field],
        write(key, text, { engine }) {
            // "No action" becomes an empty text, which passes both checks below. "CASCADE" becomes
            // "cascade" and has to be in the engine's list.
            const action = text.toLowerCase().replace("no action", "");
            // This check must come first: Oracle's list contains "cascade", which is meant for
            // deleted rows only.
            if (engine === "oracle" && field === "onUpdate" && action !== "") {
                throw new Error("Oracle has no action for updated keys.");
            }
            if (action !== "" && !actions[engine].includes(action)) {
                throw new Error(`"${text}" isn't one of ${actions[engine].join(", ")}.`);
            }
            return { ...key, [field]: action };
        },
        choices: ({ engine }) => actions[engine],
    });

/** If the name is empty, the server generates one. */
const nameCell: Cell = {
    title: "Name",
    read: (part) => part.name,
    // Serves indexes, foreign keys and checks alike, as all three have `name` and `named`. The
    // casts only satisfy the compiler. `named` must follow the name, so clearing the cell also
    // resets it.
    write({ draft, engine }, { list, row }, typed) {
        const name = storedName(engine, typed);
        return setPart(draft, list, row.id, { ...(row.now as Parts["checks"]), name, named: name !== "" } as Parts[typeof list]);
    },
};

const keyCells: Cell[] = [
    {
        title: "Key",
        read: (part) => (isForeign(part) ? "foreign key" : (part as Index).role),
        write: ({ draft }, entry, text) => setKeyKind(draft, entry, text.toLowerCase()),
        whyFixed: ({ row }) => (row.before ? "A key can't change its kind. Drop it and add another." : undefined),
        choices: () => keyKinds,
    },
    {
        title: "Columns",
        isList: true,
        // A foreign key holds plain columns, while an index holds parts that can also be
        // expressions or descending, so each has its own way to text and back.
        read: (part, { draft, engine }) =>
            isForeign(part) ? columnsText(draft, part.columns) : partsText(draft, engine, (part as Index).parts),
        write: ({ draft, engine }, { list, row }, text) =>
            list === "foreignKeys"
                ? setPart(draft, list, row.id, { ...(row.now as ForeignKey), columns: readColumns(draft, text) })
                : setPart(draft, "indexes", row.id, {
                      ...(row.now as Index),
                      parts: readParts(draft, engine, (row.now as Index).parts, text),
                  }),
        choices: ({ draft }) => columnNames(draft),
    },
    foreignCell("Refers to", {
        read: (key, { draft }) => targetText(draft, key),
        // One text stands for several fields of the key, which `readTarget` returns together.
        write: (key, text, { draft }) => ({ ...key, ...readTarget(draft, text) }),
        choices: ({ tables }) => tables,
    }),
    actionCell("On delete", "onDelete"),
    actionCell("On update", "onUpdate"),
    nameCell,
];

/**
 * An engine without an entry has no "Kind" cell. The text is stored under `using` just as typed or
 * chosen, without a check.
 */
const methods: Partial<Record<EngineId, string[]>> = {
    mssql: ["clustered", "nonclustered columnstore"],
    mysql: ["HASH", "FULLTEXT", "SPATIAL"],
    pgsql: ["gin", "gist", "brin", "hash", "spgist"],
};
const hasIncluded: Record<EngineId, boolean> = { mssql: true, mysql: false, oracle: false, pgsql: true, sqlite: false };
const hasConditions: Record<EngineId, boolean> = { mssql: true, mysql: false, oracle: false, pgsql: true, sqlite: true };

/**
 * Optional cells come and go with the engine: pgsql has all six, oracle only the columns, "Unique"
 * and the name.
 */
const indexCells = (engine: EngineId): Cell[] => [
    cellOf("indexes", {
        title: "Columns",
        isList: true,
        read: ({ parts }, { draft }) => partsText(draft, engine, parts),
        write: (index, text, { draft }) => ({ ...index, parts: readParts(draft, engine, index.parts, text) }),
        choices: ({ draft }) => columnNames(draft),
    }),
    cellOf("indexes", {
        title: "Unique",
        on: "unique",
        read: ({ role }) => (role === "unique index" ? "unique" : ""),
        // Switches only between the two roles that aren't keys, so the row can't jump to the
        // "Keys" section.
        write: (index, text) => ({ ...index, role: text === "" ? "index" : "unique index" }),
    }),
    ...(hasIncluded[engine]
        ? [
              cellOf("indexes", {
                  title: "Also includes",
                  isList: true,
                  // `parts` holds the indexed and the included columns together. The last argument
                  // tells this cell's share from that of "Columns".
                  read: ({ parts }, { draft }) => partsText(draft, engine, parts, true),
                  write: (index, text, { draft }) => ({ ...index, parts: readParts(draft, engine, index.parts, text, true) }),
                  choices: ({ draft }) => columnNames(draft),
              }),
          ]
        : []),
    ...(hasConditions[engine]
        ? [
              cellOf("indexes", {
                  title: "Only rows where",
                  read: ({ options }, { draft }) => shownSql(draft, engine, options["where"] ?? ""),
                  write: (index, text, { draft }) => ({
                      ...index,
                      options: withOption(index.options, "where", typedSql(draft, engine, text)),
                  }),
              }),
          ]
        : []),
    ...(methods[engine]
        ? [
              cellOf("indexes", {
                  title: "Kind",
                  read: ({ options }) => options["using"] ?? "",
                  write: (index, text) => ({ ...index, options: withOption(index.options, "using", text) }),
                  choices: () => methods[engine]!,
              }),
          ]
        : []),
    nameCell,
];

/**
 * A new column allows NULL and has no default. Its empty name and type are what `missing` reports
 * until they are filled in.
 */
const emptyColumn: Column = { name: "", type: "", nullable: true, value: { from: "nothing" }, comment: "", options: noOptions };
const emptyCheck: Check = { name: "", named: false, expression: "", options: noOptions };

export const sections: Record<SectionId, Section> = {
    columns: {
        id: "columns",
        title: "Columns",
        adds: "Add a column",
        nothing: "The table has no columns yet.",
        cells: columnCells,
        entries: (draft) => entriesOf(draft, "columns"),
        // Only columns can be added at a given place. The other sections ignore `place`.
        add: (draft, place) => addPart(draft, "columns", emptyColumn, place),
    },
    keys: {
        id: "keys",
        title: "Keys",
        adds: "Add a key",
        nothing: "The table has no primary, unique or foreign key.",
        cells: () => keyCells,
        // The primary key comes first, then the unique keys in their order in the draft, then the
        // foreign keys: unique `a`, primary `p`, unique `b` are shown as `p`, `a`, `b`. Sorting
        // makes a copy, so a row's position in the grid says nothing about its position in the
        // draft.
        entries: (draft) => [
            ...entriesOf(draft, "indexes")
                .filter(({ row }) => isKey(row.now as Index))
                .toSorted((one, other) => Number(isPrimary(other)) - Number(isPrimary(one))),
            ...entriesOf(draft, "foreignKeys"),
        ],
        add(draft) {
            // A dropped primary key doesn't count, so its replacement can be added in the same
            // design. If there is a live one, the new row starts as a foreign key, and the "Key"
            // cell can still change that.
            const hasPrimary = draft.indexes.some((row) => row.now.role === "primary key" && !isGone(draft, "indexes", row));
            return hasPrimary ? addPart(draft, "foreignKeys", emptyForeignKey) : addPart(draft, "indexes", emptyIndex("primary key"));
        },
    },
    indexes: {
        id: "indexes",
        title: "Indexes",
        adds: "Add an index",
        nothing: "No index besides those of the keys.",
        cells: indexCells,
        // The exact complement of the filter under "Keys", so each index row appears in one of the
        // two sections and in no other.
        entries: (draft) => entriesOf(draft, "indexes").filter(({ row }) => !isKey(row.now as Index)),
        add: (draft) => addPart(draft, "indexes", emptyIndex("index")),
    },
    checks: {
        id: "checks",
        title: "Checks",
        adds: "Add a check",
        nothing: "No condition that each row must meet.",
        cells: (engine) => [
            cellOf("checks", {
                title: "Each row must meet",
                read: ({ expression }, { draft }) => shownSql(draft, engine, expression),
                write: (check, text, { draft }) => ({ ...check, expression: typedSql(draft, engine, text) }),
            }),
            nameCell,
        ],
        entries: (draft) => entriesOf(draft, "checks"),
        add: (draft) => addPart(draft, "checks", emptyCheck),
    },
};

/**
 * The part matters only for `indexes`: a "unique key" belongs to "keys", a "unique index" to
 * "indexes".
 */
export const sectionOf = (list: ListName, part: Parts[ListName]): SectionId =>
    list === "indexes" ? (isKey(part as Index) ? "keys" : "indexes") : list === "foreignKeys" ? "keys" : list;

const articles: Record<SectionId, string> = { columns: "A column", keys: "A key", indexes: "An index", checks: "A check" };

/** Whether the engine determines the type of a computed column itself. SQLite needs no type at all. */
const needsNoType = (engine: EngineId, { value }: Column): boolean =>
    engine === "sqlite" || (value.from === "expression" && (engine === "mssql" || engine === "oracle"));

/** Returns what is still missing before any SQL can be written, and where. */
export function missing(draft: Draft, engine: EngineId): { text: string; entry?: Entry; cell?: string }[] {
    // The order counts, because `showMissing` acts on the first result: the table's name, then
    // columns, indexes, foreign keys and checks.
    const found: { text: string; entry?: Entry; cell?: string }[] = draft.name === "" ? [{ text: "The table has no name yet." }] : [];
    // Parts that will be gone after the save may stay incomplete.
    const live = (["columns", "indexes", "foreignKeys", "checks"] as const)
        .flatMap((list) => entriesOf(draft, list))
        .filter(({ list, row }) => !isGone(draft, list, row));
    // Each row reports at most one gap, the first that applies. A column without name and type is
    // asked for its name first.
    for (const entry of live) {
        const { list, row } = entry;
        const lacks = (cell: string, text: string): unknown => found.push({ text, entry, cell });
        const what = articles[sectionOf(list, row.now)];
        if (list === "columns" && row.now.name === "") {
            lacks("Column", `${what} has no name yet.`);
        } else if (list === "columns" && (row.now as Column).type === "" && !needsNoType(engine, row.now as Column)) {
            lacks("Type", `${row.now.name} has no type yet.`);
        } else if (list === "indexes" && (row.now as Index).parts.length === 0 && (row.before as Index | undefined)?.parts.length !== 0) {
            // A new index has no `before`, so its missing columns are reported. An index that
            // already had no parts when it was read is left alone, or the table could never be
            // saved.
            lacks("Columns", `${what} has no columns yet.`);
        } else if (isForeign(row.now) && row.now.columns.length === 0) {
            lacks("Columns", `${what} has no columns yet.`);
        } else if (isForeign(row.now) && row.now.targetTable === "") {
            lacks("Refers to", "A foreign key doesn't refer to a table yet.");
        } else if (list === "checks" && (row.now as Check).expression === "") {
            lacks("Each row must meet", `${what} has no condition yet.`);
        }
    }
    // In other engines, names may differ only in case.
    const plain = (name: string): string => (engine === "mysql" || engine === "sqlite" ? name.toLowerCase() : name);
    // Dropped columns free their names, and nameless ones have been reported above. On mysql and
    // sqlite, `Id` and `ID` both become `id` and collide.
    const names = draft.columns.filter(({ isDropped, now }) => !isDropped && now.name !== "").map(({ now }) => plain(now.name));
    // A name is a repetition if it occurs earlier: in `a, b, a` the last one has index 2, but
    // `indexOf` gives 0.
    const twice = names.find((name, at) => names.indexOf(name) !== at);
    if (twice !== undefined) {
        found.push({
            text: `Two columns are called ${twice}.`,
            entry: live.findLast(({ row }) => plain(row.now.name) === twice),
            cell: "Column",
        });
    }
    // A table whose only column has no name also yields no names, but that has already been
    // reported, and this message would mislead.
    if (names.length === 0 && found.length === 0) {
        found.push({ text: "A table needs at least one column." });
    }
    return found;
}
