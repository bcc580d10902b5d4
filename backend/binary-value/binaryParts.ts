import type { EngineId } from "../../language/engines.ts";

/** How an engine reads and writes parts of a binary value. Names are passed as SQL. */
interface BinaryParts {
    /** The length in bytes. */
    length: (name: string) => string;
    /** `from` starts at 1. */
    part: (name: string, from: number | string, count: number) => string;
    /** Statements that append bytes, given as expressions, to the existing ones. */
    append: (table: string, name: string, where: string, bytes: readonly string[]) => string;
    /** How many bytes are read or written at once. */
    size: number;
}

/** Each byte takes two digits, so seven parts fit into the 16 MB that MariaDB accepts as one statement. */
const usualSize = 1 << 20;

export const binaryParts: Record<EngineId, BinaryParts> = {
    pgsql: {
        length: (name) => `octet_length(${name})`,
        part: (name, from, count) => `substring(${name} from ${from} for ${count})`,
        append: (table, name, where, bytes) => `UPDATE ${table} SET ${name} = ${name} || ${bytes.join(" || ")} WHERE ${where}`,
        size: usualSize,
    },
    mysql: {
        length: (name) => `LENGTH(${name})`,
        part: (name, from, count) => `SUBSTRING(${name}, ${from}, ${count})`,
        append: (table, name, where, bytes) => `UPDATE ${table} SET ${name} = CONCAT(${[name, ...bytes].join(", ")}) WHERE ${where}`,
        size: usualSize,
    },
    sqlite: {
        length: (name) => `length(${name})`,
        part: (name, from, count) => `substr(${name}, ${from}, ${count})`,
        // SQLite treats concatenated bytes as text, so the result is converted back.
        append: (table, name, where, bytes) =>
            `UPDATE ${table} SET ${name} = CAST(${[name, ...bytes].join(" || ")} AS BLOB) WHERE ${where}`,
        size: usualSize,
    },
    mssql: {
        length: (name) => `DATALENGTH(${name})`,
        // Of an image, SUBSTRING alone returns no more than 8000 bytes.
        part: (name, from, count) => `SUBSTRING(CONVERT(varbinary(max), ${name}), ${from}, ${count})`,
        append: (table, name, where, bytes) =>
            bytes.map((more) => `UPDATE ${table} SET ${name}.WRITE(${more}, NULL, NULL) WHERE ${where}`).join(";\n"),
        size: usualSize,
    },
    oracle: {
        length: (name) => `DBMS_LOB.GETLENGTH(${name})`,
        part: (name, from, count) => `DBMS_LOB.SUBSTR(${name}, ${count}, ${from})`,
        append: (table, name, where, bytes) =>
            [
                "DECLARE whole BLOB;",
                "BEGIN",
                `SELECT ${name} INTO whole FROM ${table} WHERE ${where} FOR UPDATE;`,
                ...bytes.map((more) => `DBMS_LOB.APPEND(whole, TO_BLOB(${more}));`),
                "END;",
            ].join("\n"),
        // Neither a RAW nor a literal can be longer.
        size: 2000,
    },
};

/** Whether a column's values may be as long as files. */
export const mayBeLong = (type: string): boolean => /^(?:bytea|\w*blob|image|varbinary\(max\))$/i.test(type);

/**
 * Reads all parts of one value in order. It is a single statement, so that the value can't change in between. `where` returns the condition
 * that identifies the row, with new parameters for each call.
 */
export function valueInParts(engine: EngineId, table: string, name: string, where: () => string): string {
    const { length, part, size } = binaryParts[engine];
    const isRecursive = engine !== "mssql" && engine !== "oracle";
    return [
        // Oracle has a reserved word SIZE.
        `WITH ${isRecursive ? "RECURSIVE " : ""}places (begins, total) AS (`,
        `SELECT ${engine === "mssql" ? "CAST(1 AS bigint), CAST(" : "1, "}${length(name)}${engine === "mssql" ? " AS bigint)" : ""} FROM ${table} WHERE ${where()}`,
        `UNION ALL SELECT begins + ${size}, total FROM places WHERE begins + ${size} <= total)`,
        `SELECT (SELECT ${part(name, "places.begins", size)} FROM ${table} WHERE ${where()}) FROM places ORDER BY begins`,
        ...(engine === "mssql" ? ["OPTION (MAXRECURSION 0)"] : []),
    ].join("\n");
}
