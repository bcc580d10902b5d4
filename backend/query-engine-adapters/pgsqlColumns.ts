import type { Cell, ResultColumn, ValueKind } from "../sessions/engineSession.ts";

/** A column as the server describes it. */
export interface PgsqlField {
    name: string;
    dataTypeID: number;
    dataTypeModifier: number;
}

export interface PgsqlType {
    /** As `format_type` writes it, without a length. */
    name: string;
    /** The type's own name without a schema, since extensions may be installed in any schema. */
    ownName: string;
}

const kinds: Record<string, ValueKind> = {
    int2: "integer",
    int4: "integer",
    oid: "integer",
    int8: "number",
    float4: "number",
    float8: "number",
    numeric: "number",
    bool: "boolean",
    date: "date",
    time: "time",
    timetz: "time",
    timestamp: "timestamp",
    timestamptz: "instant",
    bytea: "binary",
    json: "json",
    jsonb: "json",
    xml: "xml",
    geometry: "spatial",
    geography: "spatial",
};

/** Formats a type's modifier as the server does. */
function lengthOf(ownName: string, modifier: number): string {
    switch (ownName) {
        case "varchar":
        case "bpchar":
            return `(${modifier - 4})`;
        case "numeric": {
            const scale = (modifier - 4) & 0x7ff;
            // Eleven bits, signed.
            return `(${(modifier - 4) >> 16},${scale > 1000 ? scale - 2048 : scale})`;
        }
        case "bit":
        case "varbit":
        case "time":
        case "timetz":
        case "timestamp":
        case "timestamptz":
            return `(${modifier})`;
        default:
            return "";
    }
}

export function pgsqlColumn({ name, dataTypeID, dataTypeModifier }: PgsqlField, types: Map<number, PgsqlType>): ResultColumn {
    const type = types.get(dataTypeID);
    if (!type) {
        return { name, type: `type ${dataTypeID}`, kind: "text" };
    }
    const length = dataTypeModifier < 0 ? "" : lengthOf(type.ownName, dataTypeModifier);
    // The length goes before "with time zone", as in "timestamp(3) with time zone", otherwise at the end.
    const written = type.name.replace(/(?= with(?:out)? time zone$)|$/, length);
    return { name, type: written, kind: kinds[type.ownName] ?? "text" };
}

const fromHex = (digits: string): Cell => Buffer.from(digits, "hex");

/** Returns a function that converts a column's text, or undefined if the text stays as it is. */
export function pgsqlReader({ kind }: ResultColumn): ((text: string) => Cell) | undefined {
    switch (kind) {
        case "boolean":
            return (text) => (text === "t" ? "true" : "false");
        case "binary":
            // A script may have selected the old format, which has no such prefix.
            return (text) => (text.startsWith("\\x") ? fromHex(text.slice(2)) : text);
        case "spatial":
            return fromHex;
        default:
            return undefined;
    }
}
