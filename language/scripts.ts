/*
 * Provides, for each engine, a function that turns a text into a script whose mistakes can be
 * checked. For MySQL, Oracle and PostgreSQL, `parsedScripts` loads a grammar and builds `read`,
 * which chooses how to judge a statement by its length and by whether it may contain others.
 * `CheckedScript` gets this reader along with the script from before the change. T-SQL has a
 * script class of its own, and for SQLite only unclosed quotes and comments are found.
 */
import { dialects, type DialectId } from "../grammars/dialects.ts";
import { codeOf } from "../grammars/plpgsql/routineBodies.ts";
import { CheckedScript, type Findings } from "./checks/checkedScript.ts";
import { Excerpt } from "./checks/excerpt.ts";
import type { ParserText } from "./checks/parserText.ts";
import { PartJudge } from "./checks/partJudge.ts";
import { partLanguages } from "./checks/partLanguages.ts";
import { readOnce } from "./checks/repeatedTexts.ts";
import { routineText } from "./checks/routineText.ts";
import { longestRead, longestWhole, moved, parseStatement, sum, StatementJudge, type StatementFacts } from "./checks/statementErrors.ts";
import { keywordsOf } from "./completion/keywords.ts";
import type { EngineId } from "./engines.ts";
import { loadTSqlParser } from "./loadTSqlParser.ts";
import { unclosedIn, type ScriptReader, type Span } from "./reader/index.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** A script at one moment. */
export interface Script {
    readonly reader: ScriptReader;
    /** Pauses regularly, since a large script may take long. */
    check(): Generator<undefined, Findings>;
    /** Returns what is in scope at an offset. Only T-SQL supports this. */
    declarationsAt?(offset: number): ScopedDeclarations;
}

/**
 * Statements that may contain others, which can be judged in parts. A match in a string counts
 * too, so this is only a hint. In MySQL, words such as `if` count only at the start, because
 * `select if(a, b, c)` contains no statement.
 */
const mayHoldOthers: Record<"mysql" | "oracle" | "pgsql", RegExp> = {
    mysql: /\b(?:begin|declare|package)\b|^(?:case|for|if|loop|repeat|while)\b/i,
    oracle: /\b(?:begin|declare|package)\b/i,
    pgsql: /\bbegin\s+atomic\b/i,
};
/** MySQL's code in comments may end anywhere in a statement. */
const codeInComment = /\/\*M?!/;

/** Creates a script from a text. The script from before the last change saves work. */
export type MakeScript = (text: string, before?: Script) => Script;

/**
 * The earlier script has to come from the same maker, since the cast doesn't test it.
 */
const checkedScripts =
    (engine: EngineId, read: (statement: ParserText) => StatementFacts): MakeScript =>
    (text, before) =>
        new CheckedScript(text, engine, read, before as CheckedScript);

/**
 * Loads the grammar and the keywords side by side. The judges are created once, and all scripts of
 * the returned maker share them.
 */
async function parsedScripts(engine: "mysql" | "oracle" | "pgsql", dialect: Exclude<DialectId, "tsql">): Promise<MakeScript> {
    const [{ parse }, { keywords }] = await Promise.all([dialects[dialect](), keywordsOf(engine)]);
    const judge = new StatementJudge(dialect, engine, keywords, parse);
    const parts = new PartJudge(partLanguages[engine], parse, judge);
    const judgeWhole = (statement: ParserText): StatementFacts => judge.judge(statement, parseStatement(parse, statement).errors);
    /** Checks a routine's text by its statements, and the code around it as if the routine were empty. */
    const judgeRoutine = (statement: ParserText, body: Span): StatementFacts => {
        const { text } = statement;
        const inside = parts.judge({ text: codeOf(text, body), closing: "", variables: [] });
        // Puts an empty string in place of the body, so `as $$ select ) $$ language sql` is parsed
        // as `as '' language sql`. The excerpt remembers where each part came from.
        const frame = new Excerpt(text).copy(0, body.start).write("''", body).copy(body.end, text.length);
        const around = judgeWhole({ ...statement, text: frame.text });
        // The frame is shorter than the statement, so its offsets have to be translated back.
        const inText = around.errors.map((error) => ({ ...error, ...frame.sourceOf(error) }));
        // Errors inside are counted from the start of the body and are moved to their place in the
        // statement.
        return sum([
            { ...around, errors: inText },
            { ...inside, errors: inside.errors.map((error) => moved(error, body.start)) },
        ]);
    };
    // The order matters: the tests that avoid parsing a long text come first, and the whole text
    // is parsed only if none of them applies.
    const read = (statement: ParserText): StatementFacts => {
        const { text, variables } = statement;
        const isLong = text.length > longestWhole;
        const holdsOthers = mayHoldOthers[engine].test(text) && !codeInComment.test(text);
        if (holdsOthers && isLong) {
            return parts.judge(statement);
        }
        // An open quote or comment swallows the rest of the text, so for a long statement it is
        // reported alone, without parsing.
        const mark = isLong ? unclosedIn(text, engine) : undefined;
        if (mark) {
            return judge.judge(statement, [{ message: "", ...mark }]);
        }
        if (text.length > longestRead) {
            return judge.judgeBeginning(statement);
        }
        // Variables of a console rule this out, so such a statement is treated like any other.
        const body = engine === "pgsql" && variables.length === 0 ? routineText(text) : undefined;
        if (body?.isSql && isLong) {
            return judgeRoutine(statement, body);
        }
        const { errors } = parseStatement(parse, statement);
        // Errors count as they are if nothing else is inside. Otherwise the statement is judged
        // again in parts, because one mistake, such as an END too many, can make the parser reject
        // everything after it.
        if (errors.length === 0 || (!holdsOthers && !body?.isSql)) {
            return judge.judge(statement, errors);
        }
        return body?.isSql ? judgeRoutine(statement, body) : parts.judge(statement);
    };
    return checkedScripts(engine, readOnce(engine, read));
}

/** There is no parser for SQLite. */
function readSQLite({ text }: ParserText): StatementFacts {
    // `unchecked` is 1 even without a mark, because the syntax itself is never checked: `SELEC 1`
    // gives no error.
    const mark = unclosedIn(text, "sqlite");
    return { errors: mark ? [{ message: `This ${text.slice(mark.start, mark.end)} is never closed.`, ...mark }] : [], unchecked: 1 };
}

/** Creates scripts for each engine. A parser, several megabytes of code, is loaded for the first one. */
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
