/*
 * Names the type and kind of each column the driver describes, and passes rows to the sink as
 * cells. The batch execution calls `begin` when columns are described, `add` for each row and
 * `end` when a statement ends, and the three share the state of one result at a time. Several
 * columns open a result at once, while a single column waits for its first row or its end, as it
 * may hold a plan or a text in pieces. The promise from `add` tells the caller to pause.
 */
import type { Cell, ResultColumn, ResultSink, Sink, ValueKind } from "../sessions/engineSession.ts";
import type { MssqlColumn } from "./mssqlDriver.ts";

/** The length reported for types without a limit. */
const unlimited = 0xffff;
/**
 * A `Binary` or `VarBinary` column with this user type is named "rowversion" instead of by its
 * length.
 */
const rowVersion = 80;
const identityFlag = 0x10;

/**
 * Keyed by length in bytes: nullable integers of every width arrive as `IntN`, so the length has
 * to tell them apart.
 */
const integers: Partial<Record<number, string>> = { 1: "tinyint", 2: "smallint", 4: "int", 8: "bigint" };
const spatialTypes = new Set(["geometry", "geography"]);

/** The national types have two bytes per character. */
const sized = (name: string, length = 0, bytes = 1): string => `${name}(${length === unlimited ? "max" : length / bytes})`;

/** Returns the server's name of a column's type and the kind of its values. */
function typeOf(column: MssqlColumn): [type: string, kind: ValueKind] {
    const { precision, scale, dataLength = 0 } = column;
    const name = column.type.name;
    switch (name) {
        case "IntN":
            // 8 bytes give "bigint" and "number", the same pair as for `BigInt`, so being nullable
            // doesn't change how a column is treated.
            return [integers[dataLength] ?? "int", dataLength === 8 ? "number" : "integer"];
        case "TinyInt":
        case "SmallInt":
        case "Int":
            return [name.toLowerCase(), "integer"];
        case "BigInt":
            return ["bigint", "number"];
        case "Bit":
        case "BitN":
            return ["bit", "boolean"];
        case "FloatN":
            return [dataLength === 4 ? "real" : "float", "number"];
        case "MoneyN":
            return [dataLength === 4 ? "smallmoney" : "money", "number"];
        case "Real":
        case "Float":
        case "Money":
        case "SmallMoney":
            return [name.toLowerCase(), "number"];
        case "NumericN":
        case "DecimalN":
            return [`${name === "NumericN" ? "numeric" : "decimal"}(${precision},${scale})`, "number"];
        case "DateTimeN":
            return [dataLength === 4 ? "smalldatetime" : "datetime", "timestamp"];
        case "SmallDateTime":
        case "DateTime":
            return [name.toLowerCase(), "timestamp"];
        case "Date":
            return ["date", "date"];
        case "Time":
            return [`time(${scale})`, "time"];
        case "DateTime2":
            return [`datetime2(${scale})`, "timestamp"];
        case "DateTimeOffset":
            return [`datetimeoffset(${scale})`, "instant"];
        case "VarChar":
        case "Char":
            return [sized(name.toLowerCase(), dataLength), "text"];
        case "NVarChar":
        case "NChar":
            // nvarchar(50) is described with 100 bytes, and 100 / 2 gives 50. The length for "max"
            // is compared before the division.
            return [sized(name.toLowerCase(), dataLength, 2), "text"];
        case "VarBinary":
        case "Binary":
            return [column.userType === rowVersion ? "rowversion" : sized(name.toLowerCase(), dataLength), "binary"];
        case "Image":
            return ["image", "binary"];
        case "Xml":
            return ["xml", "xml"];
        case "Variant":
            return ["sql_variant", "text"];
        case "UDT": {
            const own = column.udtInfo?.typeName ?? "udt";
            return [own, spatialTypes.has(own) ? "spatial" : "binary"];
        }
        default:
            return [name.toLowerCase(), "text"];
    }
}

/** Converts values that the driver reads exactly, but returns in a different form. */
function cellOf(value: unknown): Cell {
    if (value === null || typeof value === "string" || value instanceof Uint8Array) {
        return value;
    }
    // `true` becomes "1" and not "true", which is how the server shows a bit.
    return typeof value === "boolean" ? String(Number(value)) : String(value);
}

const planBegins = "<ShowPlanXML";

/** The server's name for the result of FOR XML and FOR JSON. Its text arrives in pieces of about 2000 characters, each in its own row. */
const inPieces = /^(XML|JSON)_F52E2B61-18A1-11d1-B105-00805F49916B$/i;
/** In characters. A longer text takes several rows. */
const longestText = 100_000_000;

/** Turns the driver's stream of record sets into results. */
export interface MssqlResultSets {
    begin(columns: MssqlColumn[]): void;
    add(row: { value: unknown }[]): Promise<void> | undefined;
    /** Returns whether there was a result to end. */
    end(state: "complete" | "cut off"): boolean;
}

export function buildMssqlResultSetsFromRecordsets(sink: Sink): MssqlResultSets {
    let columns: ResultColumn[] | undefined;
    let result: ResultSink | undefined;
    /** The pieces of a text so far. */
    let text: string | undefined;
    let isInPieces = false;
    // Clears the text after handing it over, so that `end` doesn't add it again and later pieces
    // start a new row.
    const addText = (): Promise<void> | undefined => {
        result ??= sink.result(columns!);
        const busy = result.add([text!]);
        text = undefined;
        return busy;
    };
    return {
        begin(described) {
            columns = described.map((column) => {
                const [type, kind] = typeOf(column);
                // Matches "varchar(20)", "char(5)" and "text" but not "nvarchar(20)", whose
                // characters don't depend on a code page.
                const { codepage: codePage = "" } = (/^(?:var)?char\b|^text$/.test(type) && column.collation) || {};
                return {
                    name: column.colName,
                    type,
                    kind,
                    ...(codePage.startsWith("CP") && { codePage }),
                    ...((column.flags & identityFlag) > 0 && { isNumbered: true }),
                };
            });
            const [, language] = inPieces.exec(columns[0]!.name) ?? [];
            // The name alone isn't enough: pieces can only be joined if the row has no other
            // cells.
            isInPieces = columns.length === 1 && language !== undefined;
            if (isInPieces) {
                const kind = language!.toLowerCase() as "xml" | "json";
                columns = [{ name: columns[0]!.name, type: kind, kind }];
            }
            // A single column may contain a plan. Its name isn't documented, so only the value shows it.
            result = columns.length > 1 ? sink.result(columns) : undefined;
        },
        add(row) {
            const cells = row.map(({ value }) => cellOf(value));
            if (isInPieces && typeof cells[0] === "string") {
                text = (text ?? "") + cells[0];
                // Pieces are kept without a promise until the limit is exceeded; then the text so
                // far becomes one row.
                return text.length > longestText ? addText() : undefined;
            }
            if (!result) {
                // Checked just for the first row, since the columns are fixed once the result is
                // open.
                const isPlan = typeof cells[0] === "string" && cells[0].startsWith(planBegins);
                result = sink.result(isPlan ? [{ ...columns![0]!, type: "plan", kind: "xml" }] : columns!);
            }
            return result.add(cells);
        },
        end(state) {
            // Without a `begin` since the last `end`, as for an UPDATE that returns no rows, there
            // is nothing to close. The extra `end` after each batch relies on this.
            if (!columns) {
                return false;
            }
            if (text !== undefined) {
                // The promise is dropped because no more rows of this result follow that would
                // have to wait.
                void addText();
            }
            // A single column without rows is still unopened here and gives an empty result.
            (result ?? sink.result(columns)).end(state);
            columns = undefined;
            result = undefined;
            return true;
        },
    };
}
