import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql, quotedName } from "../../language/sqlNames.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { Table } from "../metaInfo/schemaModel.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { ComparedColumn, WrittenChange } from "./compareTypes.ts";
import type { Difference } from "./differences.ts";
import { placeholder } from "./placeholder.ts";
import { bytesOf } from "./rowsQuery.ts";
import { keyOf } from "../table-explorer/tableShape.ts";
import { convertedValue, ownValue } from "./writtenValue.ts";

/** These take texts for equal that differ in case or accents. */
export const foldsTexts: ReadonlySet<EngineId> = new Set(["mysql", "mssql"]);

export const quoteBacktickIdentifier = (name: string): string => quotedName("mysql", name);

interface WrittenColumn extends ComparedColumn {
    /** As it stands in a statement. */
    name: string;
    type: CanonicalType;
    /** Whether the wanted values are written as the column's own are. */
    isAlike: boolean;
    isComputed: boolean;
    /** Whether the wanted values are shapes in the bytes of another engine. */
    hasForeignShapes: boolean;
    /** Whether the database gives its numbers and wants to be told when somebody else does. */
    isGiven: boolean;
    isNullable: boolean;
    /** How the database counts its new rows, if it does. */
    numbers?: "rise" | "fall";
    /** The sequence that the column's default names, as a text in SQL. It doesn't always belong to the column. */
    sequence?: string;
    /** Whether the database notes there when a row changes, unless it is told what the column shall have. */
    isStamped: boolean;
}

/** A table as its changes are written. */
export interface ChangedTable {
    engine: EngineId;
    path: string;
    /** The same where rows are found. */
    rowsPath: string;
    columns: WrittenColumn[];
    /** Whether some rows are alike in all columns, so that a change must say that it means one of them. */
    findsOneOfLikeRows: boolean;
    /** Whether texts of the key must have the same letters: no unique key of the table says that one is enough. */
    isKeyByLetters: boolean;
    /** Whether the database knows one, and finds rows by it. */
    hasKey: boolean;
}

const hasZone = (type: CanonicalType): boolean => "hasZone" in type && type.hasZone === true;

/** Whether two columns of one engine write the same value in the same way. */
function areAlike(engine: EngineId, { target, source }: ComparedColumn): boolean {
    const [own, other] = [target, source].map(({ type }) => engineTypes[engine].toCanonical(type));
    return engine === "sqlite" || (own!.kind === other!.kind && hasZone(own!) === hasZone(other!));
}

/** A value as it is wanted, for a column of the table. */
const wantedValue = (engine: EngineId, { target, source, type, isAlike }: WrittenColumn, value: Cell): string =>
    // SQLite's values are what they were in their own column.
    isAlike ? ownValue(engine, engine === "sqlite" ? source : target, value) : convertedValue(engine, target, type, value);

/** `table` is how the catalog has it now; nothing for a view. */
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
    const nameOf = (column: string): string => (engine === "mysql" ? quoteBacktickIdentifier(column) : nameInSql(engine, column));
    return {
        engine,
        path: pathInSql(engine, schema, name),
        rowsPath: only + pathInSql(engine, schema, name),
        findsOneOfLikeRows: isRepeating && table !== undefined && key.size === table.columns.length,
        hasKey: known.length > 0,
        isKeyByLetters: foldsTexts.has(engine) && (known.length === 0 || known.some((name) => !key.has(name))),
        columns: columns.map((column) => {
            const { value, nullable = true, options } = table?.columns.find((other) => other.name === column.target.name) ?? {};
            const [, sequence] = /^nextval\(('(?:[^']|'')+')/.exec(value?.from === "default" ? value.expression : "") ?? [];
            const isNumbered = value?.from === "identity" || sequence !== undefined;
            const falls = value?.from === "identity" && value.options["increment by"]?.startsWith("-");
            return {
                ...column,
                name: nameOf(column.target.name),
                type: engineTypes[engine].toCanonical(column.target.type),
                isAlike: engine === source && areAlike(engine, column),
                isComputed: value?.from === "expression" || column.target.type === "rowversion",
                hasForeignShapes: engine !== source && column.source.kind === "spatial",
                isNullable: nullable,
                isStamped: options?.["on update"] !== undefined,
                ...(isNumbered && { numbers: falls ? "fall" : "rise" }),
                ...(sequence !== undefined && { sequence }),
                isGiven: value?.from === "identity" && (engine === "mssql" || value.always),
            };
        }),
    };
}

/** Without a type of their own these numbers are taken for more exact ones, which equal none of the column's. */
const roundedNumbers: Partial<Record<EngineId, (value: string) => string>> = {
    pgsql: (value) => `'${value}'`,
    mysql: (value) => `CAST(${value} AS FLOAT)`,
    mssql: (value) => `CAST(${value} AS real)`,
};

/**
 * Whether PostgreSQL has no way to compare such values, or compares something else: the area of a circle, the number of an object.
 * Lists and types of the user's own may be made of them.
 */
const isKnownByText = (type: CanonicalType, hasKey: boolean): boolean =>
    type.kind === "json"
    || type.kind === "xml"
    || type.kind === "spatial"
    || (type.kind === "other" && (!hasKey || /^(?:reg|point|line|lseg|box|path|polygon|circle)/.test(type.type)));

/** Finds a row by its key. One that this very script has made has its values as they were `wanted`. */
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
        const written = isWanted ? wantedValue(engine, column, value) : ownValue(engine, target, value);
        if (type.kind === "float" && type.bits === 32 && /^[-\d.e+]+$/i.test(written)) {
            return `${name} = ${roundedNumbers[engine]?.(written) ?? written}`;
        }
        if (isKeyByLetters && type.kind === "text") {
            return `${name} = ${written} AND ${bytesOf[engine](name)} = ${bytesOf[engine](written)}`;
        }
        return engine === "pgsql" && isKnownByText(type, hasKey) ? `${name}::text = ${written}` : `${name} = ${written}`;
    });
    return parts.join(" AND ");
}

/** Finds one of the rows that are alike. */
const oneOf: Record<EngineId, (path: string, condition: string) => string> = {
    // Each partition numbers its own rows.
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

/** SQL Server says how many rows it may be before it says which. */
const most = ({ engine, findsOneOfLikeRows }: ChangedTable): string => (engine === "mssql" && findsOneOfLikeRows ? "TOP (1) " : "");

/** Sets some columns of one row, which is found by its key. `isWanted` as for its condition. */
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

function writtenInsert({ engine, path, columns }: ChangedTable, wanted: readonly Cell[]): WrittenChange {
    const given = columns.flatMap((column, at) => (column.isComputed ? [] : { ...column, at }));
    const names = given.map(({ name }) => name).join(", ");
    const values = given.map((column) => wantedValue(engine, column, wanted[column.at]!)).join(", ");
    const givesNumbers = given.some(({ isGiven }) => isGiven);
    const head = `INSERT INTO ${path} (${names})${givesNumbers && engine === "pgsql" ? " OVERRIDING SYSTEM VALUE" : ""} VALUES `;
    return {
        kind: "missing",
        sql: `${head}(${values})`,
        values: head.length,
        ...(givesNumbers && engine === "mssql" && { around: [`SET IDENTITY_INSERT ${path} ON`, `SET IDENTITY_INSERT ${path} OFF`] }),
    };
}

/** The columns of a row that the target's database lets be changed. */
const changeable = ({ engine, columns }: ChangedTable, { differing }: Difference): number[] =>
    differing.filter((at) => !columns[at]!.isComputed && !(columns[at]!.isGiven && engine === "mssql"));

/** The statement that makes one row as it is wanted. `without` has columns that get their values later. Nothing where only the database can change it. */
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
        case "changed": {
            const columns = changeable(table, difference);
            return columns.length === 0
                ? undefined
                : writtenUpdate(
                      table,
                      own,
                      columns.map((at) => [at, wanted[at]!]),
                  );
        }
    }
}

export const scriptLine = ({ sql, around }: WrittenChange): string => (around ? `${around[0]}; ${sql}; ${around[1]}` : sql);
