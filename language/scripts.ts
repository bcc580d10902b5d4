import { dialects, type DialectId } from "../grammars/dialects.ts";
import { CheckedScript, type Findings, type Reading, type Stop } from "./checks/checkedScript.ts";
import { packageChecker } from "./checks/packageParts.ts";
import type { ParserText } from "./checks/parserText.ts";
import { parseStatement, StatementJudge, type StatementFacts } from "./checks/statementErrors.ts";
import { keywordsOf } from "./completion/keywords.ts";
import type { EngineId } from "./engines.ts";
import { loadTSqlParser } from "./loadTSqlParser.ts";
import { unclosedIn, type ScriptReader } from "./reader/index.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** A script at one moment. */
export interface Script {
    readonly reader: ScriptReader;
    /** Stops now and then, since a whole script may take long. */
    check(): Generator<Stop, Findings>;
    /** What is in scope at an offset; only T-SQL knows. */
    declarationsAt?(offset: number): ScopedDeclarations;
}

/** Makes a script of a text; what it was before the last change saves work. */
export type MakeScript = (text: string, before?: Script) => Script;

const checkedScripts =
    (engine: EngineId, read: (statement: ParserText) => Reading<StatementFacts>): MakeScript =>
    (text, before) =>
        new CheckedScript(text, engine, read, before as CheckedScript);

async function parsedScripts(engine: EngineId, dialect: Exclude<DialectId, "tsql">): Promise<MakeScript> {
    const [{ parse }, { keywords }] = await Promise.all([dialects[dialect](), keywordsOf(engine)]);
    const judge = new StatementJudge(dialect, engine, keywords, parse);
    const isSoundPackage = packageChecker(parse);
    return checkedScripts(engine, (statement) => {
        const isSound = dialect === "plsql" ? isSoundPackage(statement.text + statement.closing) : undefined;
        const judged = (): StatementFacts => judge.judge(statement, parseStatement(parse, statement).errors);
        return isSound ? { errors: [], unchecked: 0 } : isSound === undefined ? judged() : judged;
    });
}

/** Nothing parses the SQL of SQLite. */
function readSQLite({ text }: ParserText): StatementFacts {
    const mark = unclosedIn(text, "sqlite");
    return { errors: mark ? [{ message: `This ${text.slice(mark.start, mark.end)} is never closed.`, ...mark }] : [], unchecked: 1 };
}

/** How the scripts of each engine are made. A parser, some megabytes of code, is loaded for the first one. */
export const scriptMakers: Record<EngineId, () => Promise<MakeScript>> = {
    async mssql() {
        const { TSqlScript } = await loadTSqlParser();
        return (text, before) => new TSqlScript(text, before as InstanceType<typeof TSqlScript>);
    },
    oracle: () => parsedScripts("oracle", "plsql"),
    pgsql: () => parsedScripts("pgsql", "plpgsql"),
    mysql: () => parsedScripts("mysql", "mysql"),
    sqlite: () => Promise.resolve(checkedScripts("sqlite", readSQLite)),
};
