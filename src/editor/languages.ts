import type { languages } from "monaco-editor/editor";
import { engineIds, engines, type EngineId } from "../../language/engines.ts";
import type { Grammar } from "../../language/incremental/grammars/grammar.ts";
import { prepareParser } from "../../language/parseClient.ts";

type Definition = Promise<{ conf: languages.LanguageConfiguration; language: languages.IMonarchLanguage }>;

export interface ScriptLanguage {
    name: string;
    /** The colours, brackets and comments, loaded with the first script of the language. */
    definition: () => Definition;
    /** Sets up the language's other features. Called once, while the first script of the language is opening. */
    start?: (languageId: string) => Promise<void>;
    /** Loads what takes longest, for a script that is likely to be opened. */
    prepare?: () => void;
}

type SqlEngine = (typeof engines)[EngineId];

const grammars: Record<EngineId, () => Promise<Grammar>> = {
    mssql: async () => (await import("../../language/incremental/grammars/mssql.grammar.ts")).mssql,
    mysql: async () => (await import("../../language/incremental/grammars/mysql.grammar.ts")).mysql,
    oracle: async () => (await import("../../language/incremental/grammars/oracle.grammar.ts")).oracle,
    pgsql: async () => (await import("../../language/incremental/grammars/postgres.grammar.ts")).postgres,
    sqlite: async () => (await import("../../language/incremental/grammars/sqlite.grammar.ts")).sqlite,
};

/** An engine's SQL. A script's syntax tree provides the colours and folds, and a parser finds its errors. */
function sql(engine: EngineId): ScriptLanguage {
    const { languageName, structure }: SqlEngine = engines[engine];
    return {
        name: languageName,
        async definition() {
            const [{ definitionOf }, grammar] = await Promise.all([import("./sql/definition.ts"), grammars[engine]()]);
            return definitionOf(grammar, engine);
        },
        async start(languageId) {
            const { showStructure } = await import("./sql/structure.ts");
            showStructure(languageId, structure);
            const { startParser } = await import("./sql/parser.ts");
            startParser(languageId, engine);
        },
        prepare: () => prepareParser(engine),
    };
}

type SqlLanguageId = SqlEngine["language"];

/** The languages of the editor. The keys are stored with the tabs. */
export const scriptLanguages: Record<SqlLanguageId | "kusto", ScriptLanguage> = {
    ...(Object.fromEntries(engineIds.map((engine) => [engines[engine].language, sql(engine)])) as Record<SqlLanguageId, ScriptLanguage>),
    kusto: {
        name: "Kusto",
        definition: () => import("./kusto/definition.ts"),
        start: async (id) => (await import("./kusto/index.ts")).startKusto(id),
    },
};

export type LanguageId = keyof typeof scriptLanguages;

export const isLanguageId = (value: unknown): value is LanguageId => typeof value === "string" && Object.hasOwn(scriptLanguages, value);
