import type { ScriptError } from "../grammars/common/parse.ts";
import { dialects, type DialectId } from "../grammars/dialects.ts";
import { CheckedScript } from "./checks/checkedScript.ts";
import { mistakesIn, parseStatement } from "./checks/statementErrors.ts";
import type { EngineId } from "./engines.ts";
import { loadTSqlParser } from "./loadTSqlParser.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** A script at one moment. */
export interface Script {
    /** All syntax errors. Pauses now and then, since a whole script may take long. */
    errors(): Generator<undefined, ScriptError[]>;
    /** What is in scope at an offset; only T-SQL knows. */
    declarationsAt?(offset: number): ScopedDeclarations;
}

/** Makes a script of a text; what it was before the last change saves work. */
export type MakeScript = (text: string, before?: Script) => Script;

async function checkedScripts(engine: EngineId, dialect: Exclude<DialectId, "tsql">): Promise<MakeScript> {
    const { parse } = await dialects[dialect]();
    const read = (text: string, closing: string): { errors: ReturnType<typeof mistakesIn> } => ({
        errors: mistakesIn(engine, text, parseStatement(parse, text, closing).errors, parse),
    });
    return (text, before) => new CheckedScript(text, engine, read, before as CheckedScript);
}

/** How scripts of each dialect are made. Its parser, some megabytes of code, is loaded for the first one. */
export const scriptMakers: Record<DialectId, () => Promise<MakeScript>> = {
    async tsql() {
        const { TSqlScript } = await loadTSqlParser();
        return (text, before) => new TSqlScript(text, before as InstanceType<typeof TSqlScript>);
    },
    plsql: () => checkedScripts("oracle", "plsql"),
    plpgsql: () => checkedScripts("pgsql", "plpgsql"),
    mysql: () => checkedScripts("mysql", "mysql"),
};
