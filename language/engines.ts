import type { Dialect as Structure } from "./incremental/grammars/index.ts";

/** The engines' short names. Modules for a single engine have names that start with them. */
export type EngineId = "mssql" | "mysql" | "oracle" | "pgsql" | "sqlite";

interface Engine {
    name: string;
    /** Two letters that represent the engine where there is only room for a badge. */
    letters: string;
    /** The background of the letters in the light and the dark theme. */
    hue: [light: string, dark: string];
    /** The language of the engine's scripts, as stored with the tabs. */
    language: string;
    languageName: string;
    /** The light grammar that folds and colours scripts. */
    structure: Structure;
    /** The default port. SQLite has none. */
    port?: number;
}

/** The names, colours and other constants of all engines. There is no other list of engines. */
export const engines = {
    mssql: {
        name: "SQL Server",
        letters: "MS",
        hue: ["#8a3c93", "#d69be0"],
        language: "tsql",
        languageName: "T-SQL",
        structure: "mssql",
        port: 1433,
    },
    pgsql: {
        name: "PostgreSQL",
        letters: "PG",
        hue: ["#1d63c4", "#6ea8fa"],
        language: "postgresql",
        languageName: "PostgreSQL",
        structure: "postgres",
        port: 5432,
    },
    mysql: {
        name: "MySQL",
        letters: "MY",
        hue: ["#0b6b5d", "#4fc3a8"],
        language: "mysql",
        languageName: "MySQL",
        structure: "mysql",
        port: 3306,
    },
    oracle: {
        name: "Oracle",
        letters: "OR",
        hue: ["#a8420c", "#f2994a"],
        language: "plsql",
        languageName: "PL/SQL",
        structure: "oracle",
        port: 1521,
    },
    sqlite: { name: "SQLite", letters: "SL", hue: ["#55616f", "#9aa5b5"], language: "sqlite", languageName: "SQLite", structure: "sqlite" },
} as const satisfies Record<EngineId, Engine>;

export const engineIds = Object.keys(engines) as EngineId[];

export const isEngineId = (value: unknown): value is EngineId => typeof value === "string" && Object.hasOwn(engines, value);
