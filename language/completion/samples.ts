/// <reference types="vite/types/importMeta.d.ts" />
import type { EngineId } from "../engines.ts";

/** Everyday scripts for each engine. Completion learns the usual word order from them. */
const samples: Record<EngineId, Record<string, () => Promise<string>>> = {
    mssql: import.meta.glob<string>("../../grammars/tsql/scripts/*.sql", { query: "?raw", import: "default" }),
    oracle: import.meta.glob<string>("../../grammars/plsql/scripts/*.sql", { query: "?raw", import: "default" }),
    pgsql: import.meta.glob<string>("../../grammars/plpgsql/scripts/*.sql", { query: "?raw", import: "default" }),
    mysql: import.meta.glob<string>("../../grammars/mysql/scripts/*.sql", { query: "?raw", import: "default" }),
    sqlite: import.meta.glob<string>("./sqliteScripts/*.sql", { query: "?raw", import: "default" }),
};

/**
 * Each value in the record is a function that loads one script as text, so an engine's scripts are
 * fetched only when they are asked for. The result keeps the order of the record, and one failed
 * load rejects the whole promise.
 */
export const samplesOf = (engine: EngineId): Promise<string[]> => Promise.all(Object.values(samples[engine]).map((load) => load()));
