import { dialects, type DialectId } from "../grammars/dialects.ts";
import { CheckedScript, type Findings } from "./checks/checkedScript.ts";
import type { ParserText } from "./checks/parserText.ts";
import { PartJudge } from "./checks/partJudge.ts";
import { partLanguages } from "./checks/partLanguages.ts";
import { readOnce } from "./checks/repeatedTexts.ts";
import { longestRead, longestWhole, parseStatement, StatementJudge, type StatementFacts } from "./checks/statementErrors.ts";
import { keywordsOf } from "./completion/keywords.ts";
import type { EngineId } from "./engines.ts";
import { loadTSqlParser } from "./loadTSqlParser.ts";
import { unclosedIn, type ScriptReader } from "./reader/index.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** A script at one moment. */
export interface Script {
    readonly reader: ScriptReader;
    /** Stops now and then, since a whole script may take long. */
    check(): Generator<undefined, Findings>;
    /** What is in scope at an offset; only T-SQL knows. */
    declarationsAt?(offset: number): ScopedDeclarations;
}

const mayHoldOthers = /\b(?:begin|declare|package)\b/i;
/** MySQL's code in comments may end anywhere in a statement. */
const codeInComment = /\/\*M?!/;

/** Makes a script of a text; what it was before the last change saves work. */
export type MakeScript = (text: string, before?: Script) => Script;

const checkedScripts =
    (engine: EngineId, read: (statement: ParserText) => StatementFacts): MakeScript =>
    (text, before) =>
        new CheckedScript(text, engine, read, before as CheckedScript);

async function parsedScripts(engine: "mysql" | "oracle" | "pgsql", dialect: Exclude<DialectId, "tsql">): Promise<MakeScript> {
    const [{ parse }, { keywords }] = await Promise.all([dialects[dialect](), keywordsOf(engine)]);
    const judge = new StatementJudge(dialect, engine, keywords, parse);
    const parts = engine === "pgsql" ? undefined : new PartJudge(partLanguages[engine], parse, judge);
    const read = (statement: ParserText): StatementFacts => {
        const holdsOthers = parts !== undefined && mayHoldOthers.test(statement.text) && !codeInComment.test(statement.text);
        if (holdsOthers && statement.text.length > longestWhole) {
            return parts.judge(statement);
        }
        const mark = statement.text.length > longestWhole ? unclosedIn(statement.text, engine) : undefined;
        if (!mark && statement.text.length > longestRead) {
            return judge.judgeBeginning(statement);
        }
        const errors = mark ? [{ message: "", ...mark }] : parseStatement(parse, statement).errors;
        return holdsOthers && errors.length > 0 ? parts.judge(statement) : judge.judge(statement, errors);
    };
    return checkedScripts(engine, readOnce(engine, read));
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
