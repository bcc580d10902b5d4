import { pathInSql } from "../../language/sqlNames.ts";

const blank = String.raw`(?:\s|--[^\n]*(?:\n|$)|/\*[^*]*(?:\*(?!/)[^*]*)*\*/)`;
const written = String.raw`\[(?:[^\]]|\]\])*\]|"(?:[^"]|"")*"|[\p{L}\p{N}_@#$]+`;
const heading = new RegExp(
    `^(${blank}*create${blank}+(?:or${blank}+alter${blank}+)?(?:view|proc|procedure|function|trigger)${blank}+)(?:(${written})${blank}*\\.${blank}*)?(${written})`,
    "iu",
);

const creating = new RegExp(`^(${blank}*)create(${blank}+)(?:or${blank}+alter${blank}+)?(?=view|proc|function|trigger)`, "iu");

/** Turns "CREATE VIEW" into "ALTER VIEW". Servers before 2016 don't know "CREATE OR ALTER". */
export const mssqlAltering = (text: string): string => text.replace(creating, "$1ALTER$2");

const plain = (name: string): string =>
    name.startsWith("[") ? name.slice(1, -1).replaceAll("]]", "]") : name.startsWith('"') ? name.slice(1, -1).replaceAll('""', '"') : name;

/**
 * Returns the definition of a view, routine or trigger under its current name. When an object is renamed or moved to another schema, the server
 * keeps the old text, which may name a different object by now. Without its schema, a name would mean that of the login that runs the text.
 */
export const mssqlModuleText = (text: string, schema: string, name: string): string =>
    text.replace(heading, (found, before: string, owner: string | undefined, own: string) =>
        owner !== undefined && plain(owner) === schema && plain(own) === name ? found : before + pathInSql("mssql", schema, name),
    );
