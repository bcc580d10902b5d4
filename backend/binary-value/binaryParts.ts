import type { EngineId } from "../../language/engines.ts";

/** How an engine works with a part of a binary value. Names are written already. */
interface BinaryParts {
    /** In bytes. */
    length: (name: string) => string;
    /** `from` counts from 1. */
    part: (name: string, from: number | string, count: number) => string;
    /** Statements that put more bytes, written as expressions, behind those that are there. */
    append: (table: string, name: string, where: string, bytes: readonly string[]) => string;
    /** So many bytes are read or written at once. */
    size: number;
}

/** With two digits a byte, seven of these stay below the 16 MB that MariaDB takes as one statement. */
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
        // Bytes that are joined count as a text, whatever they are.
        append: (table, name, where, bytes) =>
            `UPDATE ${table} SET ${name} = CAST(${[name, ...bytes].join(" || ")} AS BLOB) WHERE ${where}`,
        size: usualSize,
    },
    mssql: {
        length: (name) => `DATALENGTH(${name})`,
        part: (name, from, count) => `SUBSTRING(${name}, ${from}, ${count})`,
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
        // Neither a RAW nor a literal holds more.
        size: 2000,
    },
};

/** Whether a column's values may be as long as files are. */
export const mayBeLong = (type: string): boolean => /^(?:bytea|\w*blob|image|varbinary\(max\))$/i.test(type);

/** All parts of one value in their order, in one statement, so that nobody changes it in between. `where` writes what names its row, with parameters of its own each time. */
export function valueInParts(engine: EngineId, table: string, name: string, where: () => string): string {
    const { length, part, size } = binaryParts[engine];
    const isRecursive = engine !== "mssql" && engine !== "oracle";
    return [
        `WITH ${isRecursive ? "RECURSIVE " : ""}places (begins, size) AS (`,
        `SELECT ${engine === "mssql" ? "CAST(1 AS bigint), CAST(" : "1, "}${length(name)}${engine === "mssql" ? " AS bigint)" : ""} FROM ${table} WHERE ${where()}`,
        `UNION ALL SELECT begins + ${size}, size FROM places WHERE begins + ${size} <= size)`,
        `SELECT (SELECT ${part(name, "places.begins", size)} FROM ${table} WHERE ${where()}) FROM places ORDER BY begins`,
        ...(engine === "mssql" ? ["OPTION (MAXRECURSION 0)"] : []),
    ].join("\n");
}
