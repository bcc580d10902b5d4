import type { Dialect as Structure } from "./incremental/grammars/index.ts";

/** The engines' short names. They begin the names of the modules that serve one engine. */
export type EngineId = "mssql" | "mysql" | "oracle" | "pgsql" | "sqlite";

interface Engine {
    name: string;
    /** Two letters stand for the engine wherever there is room for a sign only. */
    letters: string;
    /** The colour behind them in the light and in the dark theme. */
    hue: [light: string, dark: string];
    /** The language of its scripts, as tabs store it. */
    language: string;
    languageName: string;
    /** The light grammar that folds and colours scripts. */
    structure: Structure;
    /** Where its servers listen unless told otherwise; SQLite has none. */
    port?: number;
}

/** All that tells one engine from another by a word or a colour. There is no other list of engines. */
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
