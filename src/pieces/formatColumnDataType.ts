import type { EngineId } from "../../language/engines.ts";

/** The common short forms of PostgreSQL's long names. A length stays in its place. */
const shortNames: [RegExp, string][] = [
    [/^character varying/, "varchar"],
    [/^character\b/, "char"],
    [/^bit varying/, "varbit"],
    [/^(timestamp|time)(\(\d+\))? with time zone/, "$1tz$2"],
    [/^(timestamp|time)(\(\d+\))? without time zone/, "$1$2"],
];

/** Returns a column's type in the short form that users of the engine write, for places with little room. */
export function formatColumnDataType(engine: EngineId, type: string): string {
    switch (engine) {
        case "pgsql":
            return shortNames.reduce((name, [long, short]) => name.replace(long, short), type);
        case "oracle":
            return type.toUpperCase().replaceAll(/ (BYTE|CHAR)\)/g, ")");
        default:
            return type;
    }
}
