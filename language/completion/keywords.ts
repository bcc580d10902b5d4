/*
 * Loads the grammar of one engine on demand and sorts its words into keywords and functions, so
 * the other engines' grammars aren't imported.
 */
import type { EngineId } from "../engines.ts";
import type { Grammar } from "../incremental/grammars/grammar.ts";

const grammars: Record<EngineId, () => Promise<Grammar>> = {
    mssql: async () => (await import("../incremental/grammars/mssql.grammar.ts")).mssql,
    mysql: async () => (await import("../incremental/grammars/mysql.grammar.ts")).mysql,
    oracle: async () => (await import("../incremental/grammars/oracle.grammar.ts")).oracle,
    pgsql: async () => (await import("../incremental/grammars/postgres.grammar.ts")).postgres,
    sqlite: async () => (await import("../incremental/grammars/sqlite.grammar.ts")).sqlite,
};

const wordsIn = (list: string): string[] => list.match(/\w+/g) ?? [];

export interface Keywords {
    keywords: ReadonlySet<string>;
    functions: ReadonlySet<string>;
}

/** Returns the words with a meaning of their own, as the editor colours them. */
function keywordsIn({ words, rules }: Grammar): Keywords {
    // Functions are taken out first, or they would count as keywords too.
    const { function: functions, ...others } = words;
    // Both sources are strings that also hold other text, so only words beginning with a capital
    // count: `SELECT` stays, while `id` or `9` is dropped.
    const keywords = [...Object.values(others), ...Object.values(rules)].flatMap(wordsIn).filter((word) => /^[A-Z]/.test(word));
    return { keywords: new Set(keywords), functions: new Set(wordsIn(functions)) };
}

export const keywordsOf = async (engine: EngineId): Promise<Keywords> => keywordsIn(await grammars[engine]());
