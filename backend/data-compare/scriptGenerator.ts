import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql, quotedName } from "../../language/sqlNames.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import { sequenceOf } from "../ddl/continueNumbers.ts";
import { inMemoryHint } from "../mssqlQueries.ts";
import { isComputed, type Table } from "../metaInfo/schemaModel.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { ComparedColumn, WrittenChange } from "./compareTypes.ts";
import type { Difference } from "./differences.ts";
import { placeholder } from "./placeholder.ts";
import { bytesOf } from "./rowsQuery.ts";
import { keyOf } from "../table-explorer/tableShape.ts";
import { isMysqlVector, ownForm } from "./valueForm.ts";
import { convertedValue, ownValue } from "./writtenValue.ts";

/** Engines that by default treat texts as equal if they differ only in case or accents. */
const foldsTexts: ReadonlySet<EngineId> = new Set(["mysql", "mssql"]);

export const quoteBacktickIdentifier = (name: string): string => quotedName("mysql", name);

interface WrittenColumn extends ComparedColumn {
    /** The name as written in a statement. */
    name: string;
    type: CanonicalType;
    /** Whether the source's values are written like the column's own. */
    isAlike: boolean;
    isComputed: boolean;
    /** Whether the database may treat texts as equal that differ only in case or accents. */
    foldsTexts: boolean;
    /** Whether the source's values are shapes in another engine's binary format. */
    hasForeignShapes: boolean;
    /** Whether the database generates the numbers and needs an extra clause or setting to accept others. */
    isGiven: boolean;
    isNullable: boolean;
    /** The SQL expression for the sequence that numbers new rows. A sequence doesn't always belong to its column. */
    sequence?: string;
    /** Whether the database sets the column to the current time when a row changes, unless the statement sets it. */
    isStamped: boolean;
}

/** A table, and how its changes are written. */
export interface ChangedTable {
    engine: EngineId;
    path: string;
    /** The path for finding existing rows. */
    rowsPath: string;
    /** What follows the path of a table in memory. */
    hint: string;
    columns: WrittenColumn[];
    /** Whether some rows are equal in all columns, so that a statement must pick one of them. */
    findsOneOfLikeRows: boolean;
    /** Whether key texts must match exactly, because no unique key of the table rules out texts that differ only in case or accents. */
    isKeyByLetters: boolean;
    /** Whether the table has a key that the database can use to find rows. */
    hasKey: boolean;
}

const hasZone = (type: CanonicalType): boolean => "hasZone" in type && type.hasZone === true;

/** Whether two columns of one engine write the same value in the same way. */
function areAlike(engine: EngineId, { target, source }: ComparedColumn): boolean {
    const [own, other] = [target, source].map(({ type }) => engineTypes[engine].toCanonical(type));
    return engine === "sqlite" || (own!.kind === other!.kind && hasZone(own!) === hasZone(other!));
}

/** Writes a value from the source for a column of the table. */
const wantedValue = (engine: EngineId, { target, source, type, isAlike }: WrittenColumn, value: Cell): string =>
    // SQLite's values keep the type that they had in their own column.
    isAlike ? ownValue(engine, engine === "sqlite" ? source : target, value) : convertedValue(engine, target, type, value);

/** Whether the database may ignore case in a column or in one of its indexes. Any collation of their own counts. */
const foldsColumn = (engine: EngineId, type: string, table: Table | undefined, name: string): boolean =>
    foldsTexts.has(engine)
    || type === "citext"
    || table?.columns.find((column) => column.name === name)?.options.collate !== undefined
    || table?.indexes.some(({ parts }) => parts.some(({ column, options }) => column === name && options.collate !== undefined)) === true;

/** `table` is the table's current definition, or undefined for a view. */
export function changedTable(
    engine: EngineId,
    source: EngineId,
    { schema, name }: { schema: string; name: string },
    columns: readonly ComparedColumn[],
    table: Table | undefined,
    isRepeating: boolean,
    /** See `onlyOwnRows`. */
    only = "",
): ChangedTable {
    const key = new Set(columns.flatMap(({ isKey, target }) => (isKey ? target.name : [])));
    const known = keyOf(table).key;
    const path = pathInSql(engine, schema, name);
    const hint = table && "memory_optimized durability" in table.options ? inMemoryHint : "";
    const nameOf = (column: string): string => (engine === "mysql" ? quoteBacktickIdentifier(column) : nameInSql(engine, column));
    return {
        engine,
        path,
        rowsPath: only + path + hint,
        hint,
        findsOneOfLikeRows: isRepeating && table !== undefined && key.size === table.columns.length,
        hasKey: known.length > 0,
        isKeyByLetters: known.length === 0 || known.some((name) => !key.has(name)),
        columns: columns.map((column) => {
            const own = table?.columns.find((other) => other.name === column.target.name);
            const { value, nullable = true, options } = own ?? {};
            const sequence = own && sequenceOf(engine, path, own);
            const type = engineTypes[engine].toCanonical(column.target.type);
            return {
                ...column,
                name: nameOf(column.target.name),
                type,
                foldsTexts: ownForm(type) === "text" && foldsColumn(engine, column.target.type, table, column.target.name),
                isAlike: engine === source && areAlike(engine, column),
                isComputed: (own !== undefined && isComputed(engine, own)) || column.target.type === "rowversion",
                hasForeignShapes: engine !== source && column.source.kind === "spatial",
                isNullable: nullable,
                isStamped: options?.["on update"] !== undefined,
                ...(sequence !== undefined && { sequence }),
                isGiven: value?.from === "identity" && (engine === "mssql" || value.always),
            };
        }),
    };
}

/** Without a cast, the server would read these numbers as more precise ones, which match no value of the column. */
const roundedNumbers: Partial<Record<EngineId, (value: string) => string>> = {
    pgsql: (value) => `'${value}'`,
    mysql: (value) => `CAST(${value} AS FLOAT)`,
    mssql: (value) => `CAST(${value} AS real)`,
};

/**
 * Whether PostgreSQL can't compare such values, or compares something else, such as the area of a circle or the OID of an object. Arrays
 * and composite types may contain them.
 */
const isKnownByText = (type: CanonicalType, hasKey: boolean): boolean =>
    type.kind === "json"
    || type.kind === "xml"
    || type.kind === "spatial"
    // The server adds the length of the network when it converts an address to text.
    || (type.kind === "other" && type.type !== "inet" && (!hasKey || /^(?:reg|point|line|lseg|box|path|polygon|circle)/.test(type.type)));

/**
 * For a national text, SQL Server may convert the key of every row instead of using the index. All code pages have these characters.
 */
const keyText = (engine: EngineId, type: string, written: string): string =>
    engine === "mssql" && /^(?:var)?char\b/i.test(type) && /^N'[ -~]*'$/.test(written) ? written.slice(1) : written;

/** Finds a row by its key. If this script has created the row, its values are those that were `wanted`. */
function condition({ engine, columns, isKeyByLetters, hasKey }: ChangedTable, own: readonly Cell[], isWanted: boolean): string {
    const parts = columns.flatMap((column, at) => {
        const { isKey, name, type, target } = column;
        const value = own[at]!;
        if (!isKey) {
            return [];
        }
        if (value === null) {
            return `${name} IS NULL`;
        }
        const written = keyText(engine, target.type, isWanted ? wantedValue(engine, column, value) : ownValue(engine, target, value));
        if (type.kind === "float" && type.bits === 32 && /^[-\d.e+]+$/i.test(written)) {
            return `${name} = ${roundedNumbers[engine]?.(written) ?? written}`;
        }
        if (isKeyByLetters && column.foldsTexts && type.kind === "text") {
            return `${name} = ${written} AND ${bytesOf[engine](name)} = ${bytesOf[engine](written)}`;
        }
        if (engine === "mysql" && type.kind === "json") {
            // MySQL would treat the text as a JSON string, which no object equals.
            return `${bytesOf.mysql(name)} = ${bytesOf.mysql(written)}`;
        }
        if (engine === "mysql" && target.type.startsWith("bit")) {
            // In this form, the server reads the bytes as a number. Otherwise it would compare them as a text.
            return `${name} = ${written.replace(/^X'(\w+)'$/i, "0x$1")} + 0`;
        }
        if (engine === "oracle" && /^date$/i.test(target.type)) {
            // If the column were compared with a timestamp, its index couldn't be used.
            return `${name} = CAST(${written} AS DATE)`;
        }
        if (isMysqlVector(type)) {
            return `CAST(${name} AS BINARY) = ${written}`;
        }
        return engine === "pgsql" && isKnownByText(type, hasKey) ? `${name}::text = ${written}` : `${name} = ${written}`;
    });
    return parts.join(" AND ");
}

/** Picks one of several equal rows. */
const oneOf: Record<EngineId, (path: string, condition: string) => string> = {
    // Row positions are only unique within a partition.
    pgsql: (path, found) => `(tableoid, ctid) = (SELECT tableoid, ctid FROM ${path} WHERE ${found} LIMIT 1)`,
    mysql: (_, found) => `${found} LIMIT 1`,
    sqlite: (path, found) => `rowid = (SELECT rowid FROM ${path} WHERE ${found} LIMIT 1)`,
    mssql: (_, found) => found,
    oracle: (_, found) => `${found} AND ROWNUM = 1`,
};

/** The end of a statement that changes one row. */
function whereOne(table: ChangedTable, own: readonly Cell[], isWanted = false): string {
    const found = condition(table, own, isWanted);
    return `WHERE ${table.findsOneOfLikeRows ? oneOf[table.engine](table.rowsPath, found) : found}`;
}

/** SQL Server limits the number of rows at the start of a statement. */
const most = ({ engine, findsOneOfLikeRows }: ChangedTable): string => (engine === "mssql" && findsOneOfLikeRows ? "TOP (1) " : "");

/** Sets some columns of one row, which is found by its key. `isWanted` means that this script has created the row. */
export function writtenUpdate(
    table: ChangedTable,
    own: readonly Cell[],
    changes: readonly [column: number, value: Cell][],
    isWanted = false,
): WrittenChange {
    const written = changes.map(([at, value]) => `${table.columns[at]!.name} = ${wantedValue(table.engine, table.columns[at]!, value)}`);
    const changed = new Set(changes.map(([at]) => at));
    const kept = table.columns.flatMap(({ isStamped, name }, at) => (isStamped && !changed.has(at) ? `${name} = ${name}` : []));
    return {
        kind: "changed",
        sql: `UPDATE ${most(table)}${table.rowsPath} SET ${[...written, ...kept].join(", ")} ${whereOne(table, own, isWanted)}`,
    };
}

function writtenInsert({ engine, path, hint, columns }: ChangedTable, wanted: readonly Cell[]): WrittenChange {
    const given = columns.flatMap((column, at) => (column.isComputed ? [] : { ...column, at }));
    const names = given.map(({ name }) => name).join(", ");
    const values = given.map((column) => wantedValue(engine, column, wanted[column.at]!)).join(", ");
    const givesNumbers = given.some(({ isGiven }) => isGiven);
    const head = `INSERT INTO ${path}${hint} (${names})${givesNumbers && engine === "pgsql" ? " OVERRIDING SYSTEM VALUE" : ""} VALUES `;
    return {
        kind: "missing",
        sql: `${head}(${values})`,
        values: head.length,
        ...(givesNumbers && engine === "mssql" && { around: [`SET IDENTITY_INSERT ${path} ON`, `SET IDENTITY_INSERT ${path} OFF`] }),
    };
}

/** A change without the columns that only the database sets in existing rows. */
export function possibleChange({ columns }: ChangedTable, difference: Difference): Difference {
    const isFixed = (at: number): boolean => columns[at]!.isComputed || columns[at]!.isGiven;
    const { kind, differing, wanted, own } = difference;
    return kind === "changed" && differing.some(isFixed)
        ? {
              ...difference,
              differing: differing.filter((at) => !isFixed(at)),
              wanted: wanted.map((value, at) => (isFixed(at) ? own[at]! : value)),
          }
        : difference;
}

/**
 * The statement that changes, inserts or deletes one row. `without` are columns that get their values later. Undefined if only the database
 * can change the row.
 */
export function writtenChange(
    table: ChangedTable,
    difference: Difference,
    without: ReadonlySet<number> = new Set(),
): WrittenChange | undefined {
    const { kind, own } = difference;
    const wanted = difference.wanted.map((value, at) => {
        const { isNullable, type, hasForeignShapes, target } = table.columns[at]!;
        if (hasForeignShapes && value !== null && (kind === "missing" || difference.differing.includes(at))) {
            throw new Error(`${target.name} has shapes of another engine, which can't be written here. Compare without that column.`);
        }
        return without.has(at) ? (isNullable ? null : (placeholder(type, difference.number) ?? value)) : value;
    });
    switch (kind) {
        case "missing":
            return writtenInsert(table, wanted);
        case "extra":
            return { kind, sql: `DELETE ${most(table)}FROM ${table.rowsPath} ${whereOne(table, own)}` };
        case "changed":
            return difference.differing.length === 0
                ? undefined
                : writtenUpdate(
                      table,
                      own,
                      difference.differing.map((at) => [at, wanted[at]!]),
                  );
    }
}

export const scriptLine = ({ sql, around }: WrittenChange): string => (around ? `${around[0]}; ${sql}; ${around[1]}` : sql);
