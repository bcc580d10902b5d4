/*
 * Turns a result into JSON text piece by piece, so that a caller can write rows without holding
 * the whole array. The names are made distinct and escaped once, and each row then pairs them with
 * its cells by position. The row's number decides whether a comma comes first, so the first row
 * must be given as 0. Without rows, the beginning and the end still form an empty array.
 */
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { bitNumber } from "./delimitedText.ts";
import { outlivesDouble } from "./numberDigits.ts";
import { spatialText } from "./spatialText.ts";
import type { TextResult, TextWriter } from "./textWriter.ts";

/** Names must be unique in an object, but a result may have several columns with the same name. */
function distinctNames(columns: ResultColumn[]): string[] {
    // All original names are reserved first: the columns a, a, a_2 become a, a_3, a_2, so a real
    // a_2 keeps its name.
    const taken = new Set(columns.map(({ name }) => name));
    const seen = new Set<string>();
    return columns.map(({ name }) => {
        let distinct = name;
        for (let count = 2; seen.has(distinct); count++) {
            distinct = taken.has(`${name}_${count}`) ? distinct : `${name}_${count}`;
        }
        seen.add(distinct);
        return distinct;
    });
}

function isJson(text: string): boolean {
    try {
        JSON.parse(text);
        return true;
    } catch {
        return false;
    }
}

function valueJson(engine: TextResult["engine"], column: ResultColumn, value: Cell): string {
    if (value === null) {
        return "null";
    }
    if (typeof value !== "string") {
        const shape = column.kind === "spatial" ? spatialText(engine, column, value)?.geojson : undefined;
        // Bits become a string of decimal digits: the bytes 01 00 of a MySQL bit(9) give "256".
        return JSON.stringify(shape ?? bitNumber(engine, column, value) ?? Buffer.from(value).toString("hex"));
    }
    switch (column.kind) {
        // JSON has no numbers like .5, -.5 or 5., so these become strings even though a double
        // keeps their digits.
        case "integer":
        case "number":
            // Other numbers would be rounded by most JSON parsers, so they are written as strings.
            return outlivesDouble(value) && !value.startsWith(".") && !/^-\.|\.(?!\d)/.test(value) ? value : JSON.stringify(value);
        case "boolean":
            return value === "true" || value === "false" ? value : JSON.stringify(value);
        case "json":
            // Parsing only checks the text. It is inserted as it stands, so long numbers inside it
            // keep their digits.
            return isJson(value) ? value : JSON.stringify(value);
        default:
            return JSON.stringify(value);
    }
}

/** An array with an object for each row. */
export function jsonText({ columns, engine }: TextResult): TextWriter {
    const names = distinctNames(columns).map((name) => JSON.stringify(name));
    return {
        begin: "[",
        row: (cells, before) =>
            `${before > 0 ? "," : ""}\n{${cells.map((value, at) => `${names[at]}:${valueJson(engine, columns[at]!, value)}`).join(",")}}`,
        end: () => "\n]\n",
    };
}
