import type { EngineId } from "../../language/engines.ts";

/** Oracle's text literals end at 4000 bytes, and each byte of the value takes two of them. */
export const maxOracleBytes = 2000;

const literals: Record<EngineId, (hex: string) => string> = {
    mssql: (hex) => `0x${hex}`,
    mysql: (hex) => `X'${hex}'`,
    oracle: (hex) => `HEXTORAW('${hex}')`,
    pgsql: (hex) => `decode('${hex}', 'hex')`,
    sqlite: (hex) => `X'${hex}'`,
};

/** Writes a binary value of any length. */
export const bytesInSql = (engine: EngineId, bytes: Uint8Array): string =>
    literals[engine](Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("hex"));

/** Writes a binary value as an expression in the engine's SQL. */
export function binaryValueSql(engine: EngineId, bytes: Uint8Array): string {
    if (engine === "oracle" && bytes.byteLength > maxOracleBytes) {
        throw new RangeError(
            `A binary value of ${bytes.byteLength} bytes can't be written in Oracle SQL, which takes ${maxOracleBytes}; bind it as a parameter.`,
        );
    }
    return bytesInSql(engine, bytes);
}
