import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { bytesInSql } from "../binary-value/binaryValueSql.ts";
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { valueSql } from "../sqlValues.ts";
import { sqliteAffinity, toldText } from "./exactColumn.ts";

const ending = /\s*(?:Z|([-+])(\d\d):?(\d\d)?)$/;

/** Converts a time to UTC and removes its time zone. */
function inUtc(text: string): string {
    const [zone, sign, hours = "0", minutes = "0"] = ending.exec(text) ?? [""];
    const plain = text.slice(0, text.length - zone.length);
    const ahead = (Number(hours) * 60 + Number(minutes)) * (sign === "-" ? -1 : 1);
    if (ahead === 0) {
        return plain;
    }
    const [, whole = plain, fraction = ""] = /^(.*?)(\.\d+)?$/.exec(plain)!;
    const moment = new Date(Date.parse(`${whole.replace(" ", "T")}Z`) - ahead * 60_000);
    return moment.toISOString().slice(0, 19).replace("T", " ") + fraction;
}

/** Some servers require the minutes of a time zone offset. */
function withZone(text: string): string {
    const [zone, sign = "+", hours = "00", minutes = "00"] = ending.exec(text) ?? [""];
    return `${text.slice(0, text.length - zone.length)} ${sign}${hours}:${minutes}`;
}

/** Only times with a date need a time zone if the column has one. */
const isMoment = /^\d{4,}-\d\d-\d\d[ T]\d\d:/;

function timeIn(engine: EngineId, type: CanonicalType, text: string): string {
    if (type.kind === "date") {
        return /^\d{4}-\d\d-\d\d[ T]\d/.test(text) && engine !== "oracle" ? inUtc(text).slice(0, 10) : text;
    }
    // MySQL reads timestamps in the session's time zone, which the script sets to UTC.
    const isWithZone = type.kind === "timestamp" && type.hasZone && engine !== "mysql";
    if (!isMoment.test(text)) {
        return text;
    }
    return isWithZone ? withZone(text) : inUtc(text);
}

/** Writes a value from a column of the same engine as an SQL expression. */
export function ownValue(engine: EngineId, { kind, type }: Pick<ResultColumn, "kind" | "type">, value: Cell): string {
    if (engine === "oracle" && value instanceof Uint8Array) {
        return bytesInSql(engine, value);
    }
    if (engine !== "sqlite" || typeof value !== "string") {
        return valueSql(engine, { kind, type }, value);
    }
    const affinity = sqliteAffinity(type);
    return (
        (affinity === "none" ? toldText(value) : undefined) ?? valueSql(engine, { kind: affinity === "text" ? "text" : "number" }, value)
    );
}

/** Engines without a boolean type store booleans as numbers. Other values are left for the server to check. */
const truths: Record<string, string> = { true: "1", false: "0" };

/** Writes a value of one type for a column of another. Times without a time zone are in UTC. */
export function convertedValue(engine: EngineId, column: ResultColumn, type: CanonicalType, value: Cell): string {
    const { kind } = column;
    if (typeof value !== "string") {
        // SQLite's text columns store bytes as they are.
        const isShown = type.kind === "uuid" || (type.kind === "text" && engine !== "sqlite");
        return isShown ? valueSql(engine, { kind }, shownText(value)) : ownValue(engine, column, value);
    }
    switch (type.kind) {
        case "boolean":
        case "integer":
        case "decimal":
        case "float":
            return valueSql(engine, { kind: kind === "boolean" ? kind : "number", type: column.type }, truths[value] ?? value);
        case "date":
        case "time":
        case "timestamp":
            return valueSql(engine, column, timeIn(engine, type, value));
        case "binary":
            return ownValue(engine, { kind: "binary", type: "" }, Buffer.from(value));
        default:
            return valueSql(engine, column, value);
    }
}
