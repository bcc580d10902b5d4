import type { EngineId } from "../../language/engines.ts";

/** What people write for PostgreSQL's long names. A length stands where it stood. */
const shortNames: [RegExp, string][] = [
    [/^character varying/, "varchar"],
    [/^character\b/, "char"],
    [/^bit varying/, "varbit"],
    [/^(timestamp|time)(\(\d+\))? with time zone/, "$1tz$2"],
    [/^(timestamp|time)(\(\d+\))? without time zone/, "$1$2"],
];

/** A column's type as people who know the engine write it, for places with little room. */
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
