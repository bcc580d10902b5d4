import type { languages } from "monaco-editor/editor";

type Definition = Promise<{ conf: languages.LanguageConfiguration; language: languages.IMonarchLanguage }>;

export interface ScriptLanguage {
    name: string;
    /** Colours, brackets and comments, loaded with the first script of the language. */
    definition: () => Definition;
    /** What else the language brings to the editor; called once, while the first script of the language opens. */
    start?: (languageId: string) => Promise<void>;
}

const sql = (): Definition => import("monaco-editor/languages/definitions/sql/sql");

/** Where each language is bound to the editor. The keys are stored with the tabs. */
export const scriptLanguages = {
    tsql: { name: "T-SQL", definition: sql, start: async (id) => (await import("./tsql/index.ts")).startTsql(id) },
    plsql: { name: "PL/SQL", definition: sql },
    postgresql: { name: "PostgreSQL", definition: () => import("monaco-editor/languages/definitions/pgsql/pgsql") },
    mysql: { name: "MySQL", definition: () => import("monaco-editor/languages/definitions/mysql/mysql") },
    sqlite: { name: "SQLite", definition: sql },
    kusto: { name: "Kusto", definition: sql },
} as const satisfies Record<string, ScriptLanguage>;

export type LanguageId = keyof typeof scriptLanguages;

export const isLanguageId = (value: unknown): value is LanguageId => typeof value === "string" && Object.hasOwn(scriptLanguages, value);
