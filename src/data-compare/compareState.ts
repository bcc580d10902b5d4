import type { CompareOptions, ComparePlace, MatchedColumn, RowSet } from "../../backend/data-compare/compareTypes.ts";

/** Two sets of rows to compare. */
export interface ChosenPair {
    target: RowSet;
    source: RowSet;
    /** The columns that the user has matched. If undefined, they are matched by name and key at each comparison. */
    columns?: MatchedColumn[];
}

/** All tables or none, with exceptions, by their names in the target. */
export interface ChosenTables {
    all: boolean;
    except: string[];
}

export interface DataCompareState {
    /** The database to change until it is like the source. */
    target?: ComparePlace;
    source?: ComparePlace;
    /** The chosen tables, out of those that both databases have. Undefined if a single pair is compared. */
    tables?: ChosenTables;
    /** The single pair, or the tables whose columns the user has matched. */
    pairs: ChosenPair[];
    options: CompareOptions;
}

/** The sides and options of a comparison. */
export type ComparedState = DataCompareState & Required<Pick<DataCompareState, "target" | "source">>;

export const usualOptions: CompareOptions = {
    numbersByValue: true,
    timesToCommonDigits: true,
    ignoresCase: false,
    ignoresBlanks: false,
    emptyIsNull: false,
};

export const ALL_TABLES: ChosenTables = { all: true, except: [] };

export const NO_ROWS: RowSet = { schema: "", name: "" };

export const isChosen = (rows: RowSet): boolean => ("query" in rows ? rows.query.trim() !== "" : rows.name !== "");

export const rowsName = (rows: RowSet): string =>
    "query" in rows ? "a query" : rows.schema === "" ? rows.name : `${rows.schema}.${rows.name}`;

type Unknown<Shape> = Partial<Record<keyof Shape, unknown>>;

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === "object" && value !== null;

function readPlace(stored: unknown): ComparePlace | undefined {
    const { connection, database } = (isRecord(stored) ? stored : {}) as Unknown<ComparePlace>;
    return typeof connection === "string" ? { connection, ...(typeof database === "string" && { database }) } : undefined;
}

function readRows(stored: unknown): RowSet {
    const { query, schema, name } = isRecord(stored) ? stored : {};
    return typeof query === "string" ? { query } : typeof schema === "string" && typeof name === "string" ? { schema, name } : NO_ROWS;
}

const isMatch = (value: unknown): value is MatchedColumn =>
    isRecord(value) && typeof value["target"] === "string" && typeof value["source"] === "string" && typeof value["isKey"] === "boolean";

export function restoreCompareState(stored: unknown): DataCompareState {
    const { target, source, tables, pairs, options } = (isRecord(stored) ? stored : {}) as Unknown<DataCompareState>;
    const [own, other] = [readPlace(target), readPlace(source)];
    const read = Array.isArray(pairs) ? pairs.filter(isRecord) : [];
    return {
        ...(own && { target: own }),
        ...(other && { source: other }),
        ...(isRecord(tables) && {
            tables: {
                all: tables["all"] === true,
                except: Array.isArray(tables["except"]) ? tables["except"].filter((name) => typeof name === "string") : [],
            },
        }),
        pairs: read.map(({ columns, ...pair }) => ({
            target: readRows(pair["target"]),
            source: readRows(pair["source"]),
            ...(Array.isArray(columns) && columns.every(isMatch) && { columns }),
        })),
        options: Object.fromEntries(
            Object.entries(usualOptions).map(([name, usual]) => {
                const value = isRecord(options) ? options[name] : undefined;
                return [name, typeof value === "boolean" ? value : usual];
            }),
        ) as unknown as CompareOptions,
    };
}

/** What the comparison is about, for the tab's title. */
export function comparedName({ tables, pairs: [first] }: DataCompareState): string {
    if (tables) {
        return tables.all
            ? tables.except.length === 0
                ? "All tables"
                : "Most tables"
            : `${tables.except.length.toLocaleString("en")} tables`;
    }
    return first && isChosen(first.target) ? rowsName(first.target) : "";
}

export const isReady = ({ target, source, tables, pairs }: DataCompareState): boolean =>
    target !== undefined
    && source !== undefined
    && (tables
        ? tables.all || tables.except.length > 0
        : pairs.length > 0 && pairs.every((pair) => isChosen(pair.target) && isChosen(pair.source)));
