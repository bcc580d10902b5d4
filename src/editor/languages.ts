import type { languages } from "monaco-editor/editor";
import type { Grammar } from "../../language/incremental/grammars/grammar.ts";
import type { Dialect } from "../../language/incremental/treeClient.ts";
import type { DialectId } from "../../language/parseClient.ts";

type Definition = Promise<{ conf: languages.LanguageConfiguration; language: languages.IMonarchLanguage }>;

export interface ScriptLanguage {
    name: string;
    /** Colours, brackets and comments, loaded with the first script of the language. */
    definition: () => Definition;
    /** What else the language brings to the editor; called once, while the first script of the language opens. */
    start?: (languageId: string) => Promise<void>;
}

/** A SQL dialect, with the colours and folds that the syntax tree of a script tells, and the errors that a parser finds. */
function sql(
    name: string,
    dialect: Dialect,
    loadGrammar: () => Promise<Grammar>,
    parser?: DialectId,
): ScriptLanguage & { start: (languageId: string) => Promise<void> } {
    return {
        name,
        async definition() {
            const [{ definitionOf }, grammar] = await Promise.all([import("./sql/definition.ts"), loadGrammar()]);
            return definitionOf(grammar);
        },
        async start(languageId) {
            const { showStructure } = await import("./sql/structure.ts");
            showStructure(languageId, dialect);
            if (parser) {
                const { startParser } = await import("./sql/parser.ts");
                startParser(languageId, parser);
            }
        },
    };
}

const tsql = sql("T-SQL", "mssql", async () => (await import("../../language/incremental/grammars/mssql.grammar.ts")).mssql);

/** Where each language is bound to the editor. The keys are stored with the tabs. */
export const scriptLanguages = {
    tsql: {
        ...tsql,
        async start(id) {
            await Promise.all([tsql.start(id), import("./tsql/index.ts").then(({ startTsql }) => startTsql(id))]);
        },
    },
    plsql: sql("PL/SQL", "oracle", async () => (await import("../../language/incremental/grammars/oracle.grammar.ts")).oracle, "plsql"),
    postgresql: sql(
        "PostgreSQL",
        "postgres",
        async () => (await import("../../language/incremental/grammars/postgres.grammar.ts")).postgres,
        "plpgsql",
    ),
    mysql: sql("MySQL", "mysql", async () => (await import("../../language/incremental/grammars/mysql.grammar.ts")).mysql, "mysql"),
    sqlite: sql("SQLite", "sqlite", async () => (await import("../../language/incremental/grammars/sqlite.grammar.ts")).sqlite),
    kusto: {
        name: "Kusto",
        definition: () => import("./kusto/definition.ts"),
        start: async (id) => (await import("./kusto/index.ts")).startKusto(id),
    },
} as const satisfies Record<string, ScriptLanguage>;

export type LanguageId = keyof typeof scriptLanguages;

export const isLanguageId = (value: unknown): value is LanguageId => typeof value === "string" && Object.hasOwn(scriptLanguages, value);
