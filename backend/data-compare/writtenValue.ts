import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { valueSql } from "../sqlValues.ts";
import { sqliteAffinity, toldText } from "./exactColumn.ts";

const ending = /\s*(?:Z|([-+])(\d\d):?(\d\d)?)$/;

/** A moment without its zone, as a clock shows it at Greenwich. */
function atGreenwich(text: string): string {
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

/** Some servers want the minutes of an offset, too. */
function withZone(text: string): string {
    const [zone, sign = "+", hours = "00", minutes = "00"] = ending.exec(text) ?? [""];
    return `${text.slice(0, text.length - zone.length)} ${sign}${hours}:${minutes}`;
}

/** Only a time behind a date can lack a zone that its column has. */
const isMoment = /^\d{4,}-\d\d-\d\d[ T]\d\d:/;

function timeIn(engine: EngineId, type: CanonicalType, text: string): string {
    if (type.kind === "date") {
        return /^\d{4}-\d\d-\d\d[ T]/.test(text) && engine !== "oracle" ? atGreenwich(text).slice(0, 10) : text;
    }
    // MySQL's moments are written in the session's own zone, which the script sets to that of Greenwich.
    const isWithZone = type.kind === "timestamp" && type.hasZone && engine !== "mysql";
    if (!isMoment.test(text)) {
        return text;
    }
    return isWithZone ? withZone(text) : atGreenwich(text);
}

/** A value that a column of the same engine has given, as an expression that gives it again. */
export function ownValue(engine: EngineId, { kind, type }: Pick<ResultColumn, "kind" | "type">, value: Cell): string {
    if (engine !== "sqlite" || typeof value !== "string") {
        return valueSql(engine, { kind }, value);
    }
    const affinity = sqliteAffinity(type);
    return (
        (affinity === "none" ? toldText(value) : undefined) ?? valueSql(engine, { kind: affinity === "text" ? "text" : "number" }, value)
    );
}

/** Engines without a type for truths write them as numbers. What is neither is for the server to judge. */
const truths: Record<string, string> = { true: "1", false: "0" };

/** A value of one type as the column of another one takes it. Times without a zone are those of Greenwich. */
export function convertedValue(engine: EngineId, { kind }: ResultColumn, type: CanonicalType, value: Cell): string {
    if (typeof value !== "string") {
        // SQLite's columns of texts take bytes as they are.
        const isShown = type.kind === "uuid" || (type.kind === "text" && engine !== "sqlite");
        return valueSql(engine, { kind }, isShown ? shownText(value) : value);
    }
    switch (type.kind) {
        case "boolean":
        case "integer":
        case "decimal":
        case "float":
            return valueSql(engine, { kind: kind === "boolean" ? kind : "number" }, truths[value] ?? value);
        case "date":
        case "time":
        case "timestamp":
            return valueSql(engine, { kind }, timeIn(engine, type, value));
        case "binary":
            return valueSql(engine, { kind: "binary" }, Buffer.from(value));
        default:
            return valueSql(engine, { kind }, value);
    }
}
