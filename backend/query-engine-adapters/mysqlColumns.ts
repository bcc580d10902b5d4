// Describes the columns of MySQL and MariaDB results and reads their values, which the server sends as text.
import type { FieldPacket } from "mysql2";
import type { Cell, ResultColumn, ValueKind } from "../sessions/engineSession.ts";

export interface MysqlColumn extends ResultColumn {
    read: (bytes: Buffer) => Cell;
}

const unsignedFlag = 32;
const enumFlag = 256;
const setFlag = 2048;
/** The character set of binary columns. Numbers and times have it too. */
const binary = 63;
/** Lengths are in bytes of utf8mb4, the character set in which the session receives all texts. */
const bytesOfCharacter = 4;

const asText = (bytes: Buffer): Cell => bytes.toString("utf8");
const asCharacters = (bytes: Buffer): Cell => bytes.toString("latin1");
const asBytes = (bytes: Buffer): Cell => bytes;

type Shape = [type: string, kind: ValueKind, read: (bytes: Buffer) => Cell];

const integers: Record<number, string> = { 1: "tinyint", 2: "smallint", 3: "int", 9: "mediumint" };
const times: Record<number, [type: string, kind: ValueKind]> = {
    7: ["timestamp", "timestamp"],
    11: ["time", "time"],
    12: ["datetime", "timestamp"],
};

/** Returns the prefix of a TEXT or BLOB type, which the server only shows by its length. */
function size(length: number): string {
    if (length < 256) {
        return "tiny";
    }
    if (length < 65_536) {
        return "";
    }
    return length < 16_777_216 ? "medium" : "long";
}

function textOrBytes(field: FieldPacket, type: number): Shape {
    const { characterSet, columnLength = 0, extendedFormat, extendedTypeName } = field;
    const flags = Number(field.flags);
    if (extendedFormat === "json") {
        return ["json", "json", asText];
    }
    if (extendedTypeName) {
        return [extendedTypeName, "text", asText];
    }
    if (characterSet === binary) {
        const length = `(${columnLength})`;
        const name = { 253: `varbinary${length}`, 254: `binary${length}` }[type] ?? `${size(columnLength)}blob`;
        return [name, "binary", asBytes];
    }
    if (flags & (enumFlag | setFlag)) {
        return [flags & enumFlag ? "enum" : "set", "text", asText];
    }
    const length = Math.floor(columnLength / bytesOfCharacter);
    return [{ 253: `varchar(${length})`, 254: `char(${length})` }[type] ?? `${size(length)}text`, "text", asText];
}

/** The types are the numbers of the protocol. */
function shapeOf(field: FieldPacket): Shape {
    const { columnType: type = 253, columnLength: length = 0, decimals } = field;
    const unsigned = Number(field.flags) & unsignedFlag ? " unsigned" : "";
    if (type in integers) {
        // The server marks booleans only by their width.
        return [`${integers[type]}${type === 1 && length === 1 ? "(1)" : ""}${unsigned}`, "integer", asCharacters];
    }
    if (type in times) {
        const [name, kind] = times[type]!;
        return [decimals > 0 && decimals <= 6 ? `${name}(${decimals})` : name, kind, asCharacters];
    }
    switch (type) {
        case 0:
        case 246: {
            const precision = length - (decimals > 0 ? 1 : 0) - (unsigned ? 0 : 1);
            return [`decimal(${precision},${decimals})${unsigned}`, "number", asCharacters];
        }
        case 4:
            return [`float${unsigned}`, "number", asCharacters];
        case 5:
            return [`double${unsigned}`, "number", asCharacters];
        case 6:
            return ["null", "text", asText];
        case 8:
            return [`bigint${unsigned}`, "number", asCharacters];
        case 10:
            return ["date", "date", asCharacters];
        case 13:
            return ["year", "integer", asCharacters];
        case 16:
            return length === 1 ? ["bit(1)", "boolean", (bytes) => String(bytes[0])] : [`bit(${length})`, "binary", asBytes];
        case 242:
            return ["vector", "binary", asBytes];
        case 245:
            return ["json", "json", asText];
        case 255:
            return [field.extendedTypeName ?? "geometry", "spatial", asBytes];
        default:
            return textOrBytes(field, type);
    }
}

export function mysqlColumn(field: FieldPacket): MysqlColumn {
    const [type, kind, read] = shapeOf(field);
    return { name: field.name, type, kind, read };
}
