/*
 * Plain regular expressions on the raw text first decide which checks could apply to the engine,
 * so a text without a suspicious pattern is never split into words here. The remaining checks walk
 * one shared word list, and each mistake is placed on a single word, with offsets into the checked
 * text. The results are joined check by check, so they aren't sorted by position.
 */
import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";
import { codeIn } from "./codeIn.ts";
import { openBracket } from "./openParts.ts";
import { isNear } from "./repairs.ts";
import type { Mistake } from "./statementErrors.ts";

const at = ({ start, end }: Word, message: string): Mistake => ({ message, start, end });

/** Words that may follow a query in parentheses, but aren't a name for it. */
const noName =
    /^(?:CROSS|EXCEPT|FOR|FULL|GROUP|HAVING|INNER|INTERSECT|JOIN|LEFT|LIMIT|NATURAL|ON|OPTION|ORDER|OUTER|RIGHT|SELECT|SET|STRAIGHT_JOIN|UNION|WHERE|[;),])$/;

/**
 * A bracket has the depth of the code around it, so the SELECT whose FROM it follows is at the
 * same depth. Anything shallower also ends the search, as the '(' of TRIM does.
 */
const isAround = (one: Word, inner: Word): boolean => one.depth < inner.depth || (one.depth === inner.depth && one.key === "SELECT");

/** `SELECT a FROM (SELECT a FROM t)` needs a name for the inner query. */
function* unnamedQueries(words: readonly Word[]): Generator<Mistake, void> {
    for (const [index, word] of words.entries()) {
        const begins = word.key === "(" && words[index + 1]?.key === "SELECT" && /^(?:APPLY|FROM|JOIN)$/.test(words[index - 1]?.key ?? "");
        // In TRIM('x' FROM (SELECT ...)), the query is a value.
        const around = begins ? words.findLastIndex((one, before) => before < index && isAround(one, word)) : -1;
        if (around >= 0 && words[around]!.key === "SELECT") {
            const end = words.findIndex(({ key, depth }, behind) => behind > index && key === ")" && depth === word.depth);
            const next = words[end + 1];
            // Without a closing bracket, `end` is -1 and nothing is reported here. `FROM (SELECT a
            // FROM t) WHERE` is a mistake, as is the end of the text, but `) x` and `) AS x` pass.
            if (end > 0 && (!next || noName.test(next.key))) {
                yield at(words[end]!, "This query needs a name after its ')'.");
            }
        }
    }
}

const simple = /^(?:DECLARE|DELETE|DROP|EXEC|EXECUTE|INSERT|MERGE|PRINT|SELECT|SET|TRUNCATE|UPDATE|USE)$/;

/** `WITH c AS (` only starts a statement after a semicolon, whatever comes before it. */
function* attachedWiths(words: readonly Word[], starts: ReadonlySet<number>): Generator<Mistake, void> {
    let head: Word | undefined;
    for (const [index, word] of words.entries()) {
        head = starts.has(word.start) ? word : head;
        // A WITH that is itself the head begins its statement properly, and one in brackets
        // belongs to something else.
        if (word.key === "WITH" && word.depth === 0 && word !== head && simple.test(head?.key ?? "")) {
            const hasList = words[index + 2]?.key === "(";
            // Finds where AS must be. In `WITH c (x) AS (`, the ')' is four words after WITH, so
            // AS is expected at the fifth; without a column list it is the second. A hint such as
            // `WITH (NOLOCK)` has no AS there and is passed over.
            const as = hasList ? words.findIndex(({ key, depth }, behind) => behind > index && key === ")" && depth === 0) + 1 : index + 2;
            const isQuery = words[as]?.key === "AS" && words[as + 1]?.key === "(";
            // After AS or FOR, as in `DECLARE c CURSOR FOR WITH c AS (`, the query continues the
            // statement.
            if (isQuery && !/^(?:AS|FOR|;)$/.test(words[index - 1]!.key)) {
                yield at(word, "The statement before this WITH needs a ';' at its end.");
            }
        }
    }
}

const settings = `ANSI_DEFAULTS ANSI_NULLS ANSI_NULL_DFLT_OFF ANSI_NULL_DFLT_ON ANSI_PADDING ANSI_WARNINGS ARITHABORT ARITHIGNORE
    CONCAT_NULL_YIELDS_NULL CURSOR_CLOSE_ON_COMMIT FMTONLY FORCEPLAN IMPLICIT_TRANSACTIONS NOCOUNT NOEXEC NUMERIC_ROUNDABORT PARSEONLY
    QUOTED_IDENTIFIER SHOWPLAN_ALL SHOWPLAN_TEXT SHOWPLAN_XML XACT_ABORT`.split(/\s+/);

/** `SET NOCOUNNT ON`: the grammar accepts any word as a setting. */
function* misspeltSettings(words: readonly Word[]): Generator<Mistake, void> {
    for (const [index, word] of words.entries()) {
        const isSetting = words[index - 1]?.key === "SET" && /^(?:ON|OFF)$/.test(words[index + 1]?.key ?? "");
        // A word that resembles no listed setting is let through, since the list needn't be
        // complete.
        const meant = isSetting && !settings.includes(word.key) ? settings.find((setting) => isNear(setting, word.key)) : undefined;
        if (meant !== undefined) {
            yield at(word, `Unexpected '${word.key}'; expected '${meant}'.`);
        }
    }
}

const routine = /^\s*(?:begin|declare|create\b.{0,60}\b(?:function|package|procedure|trigger|type\s+body))\b/is;

/** Returns mistakes that the grammar accepts, but every server of the engine rejects. */
export function laxitiesIn(text: string, engine: EngineId, known?: readonly Word[]): Mistake[] {
    const mayOmitName = (engine === "mssql" || engine === "mysql") && /\b(?:apply|from|join)\s*\(\s*select\b/i.test(text);
    const mayOmitEnd = engine === "mssql" && /\S\s+with\s+[\w[\]"]+\s*(?:\(|as\s*\()/i.test(text);
    const maySetWrong = engine === "mssql" && /\bset\s+\w+\s+(?:on|off)\b/i.test(text);
    const mayBeOpen =
        engine === "mssql" && /^(?:\s|--[^\n]*\n|\/\*(?:[^*]|\*(?!\/))*\*\/)*(?:create|alter)\b.{0,20}\bproc(?:edure)?\b/is.test(text);
    // Matches only if the text stops at END or at END and one word, so a final semicolon rules it
    // out.
    const mayOmitMark = engine === "oracle" && /\bend(?:\s+\w+)?\s*$/i.test(text) && routine.test(text);
    if (!mayOmitName && !mayOmitEnd && !mayBeOpen && !mayOmitMark && !maySetWrong) {
        return [];
    }
    // `known` must hold the words of exactly this text, because their offsets are compared with
    // the starts that `codeIn` finds.
    const words = known ?? codeIn(text, engine).words;
    const open = mayBeOpen ? openBracket(words) : undefined;
    return [
        ...(maySetWrong ? misspeltSettings(words) : []),
        ...(mayOmitName ? unnamedQueries(words) : []),
        ...(mayOmitEnd ? attachedWiths(words, new Set(codeIn(text, engine).starts)) : []),
        ...(open ? [at(open.word, open.opens ? "This ( is never closed." : "This ) closes nothing.")] : []),
        ...(mayOmitMark ? [at(words.at(-1)!, `This ${words.at(-1)!.key === "END" ? "end" : "block"} needs a ';' after it.`)] : []),
    ];
}
