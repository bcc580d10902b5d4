import { withoutBlanksBehind } from "./blanks.ts";
import { lexisOf } from "./lexes.ts";
import type { Span } from "./pieces.ts";
import { commentEnd, quietStretches } from "./quietStretches.ts";
import { wordsIn, type Word } from "./words.ts";

/** Reserved words that start statements. Columns can only have these names in quotes. */
const verbs = new Set(
    `ALTER BACKUP BEGIN BREAK BULK CHECKPOINT CLOSE COMMIT CONTINUE CREATE DBCC DEALLOCATE DECLARE DELETE DENY DROP EXEC EXECUTE FETCH GOTO
    GRANT IF INSERT KILL MERGE OPEN PRINT RAISERROR READTEXT RECONFIGURE RESTORE RETURN REVERT REVOKE ROLLBACK SAVE SELECT SET SETUSER SHUTDOWN
    TRUNCATE UPDATE UPDATETEXT USE WAITFOR WHILE WRITETEXT`.split(/\s+/),
);

/** Words that start a statement only before these. Columns may have the same names. */
const phrases: Record<string, RegExp> = {
    ADD: /^(?:SIGNATURE|COUNTER|SENSITIVITY)$/,
    COPY: /^INTO$/,
    DISABLE: /^TRIGGER$/,
    ENABLE: /^TRIGGER$/,
    END: /^CONVERSATION$/,
    GET: /^CONVERSATION$/,
    MOVE: /^CONVERSATION$/,
    RENAME: /^OBJECT$/,
    RECEIVE: /^(?!(?:AND|AS|ASC|DESC|FROM|IN|IS|LIKE|OR|ORDER|WHERE)$)[*\w]/,
    SEND: /^ON$/,
    THROW: /^(?:;|END|ELSE|\d+|@.*)?$/,
};

/** A verb after one of these belongs to the same statement. */
const carriesOn = /^(?:UNION|EXCEPT|INTERSECT|FOR|AS|THEN|WITH|BULK|GRANT|DENY|[,.=])$/;
/** A column name follows these. */
const beforeColumn = /^(?:SELECT|DISTINCT|WHERE|AND|OR|NOT|BY|[-+*/%<>])$/;

/** The kinds of objects in ALTER and DROP statements. Inside another ALTER, they may change parts of its object. */
const objects =
    /^(?:AGGREGATE|APPLICATION|ASSEMBLY|ASYMMETRIC|AUTHORIZATION|AVAILABILITY|BROKER|CERTIFICATE|COLUMN (?:ENCRYPTION|MASTER)|CONTRACT|COUNTER|CREDENTIAL|CRYPTOGRAPHIC|DATABASE|DEFAULT|ENDPOINT|EVENT (?:NOTIFICATION|SESSION)|EXTERNAL|FULLTEXT|FUNCTION|INDEX (?:IF|\S* (?:ON|\.))|LOGIN|MASTER|MESSAGE|PARTITION|PROC|PROCEDURE|QUEUE|REMOTE|RESOURCE|ROLE|ROUTE|RULE|SCHEMA|SEARCH|SECURITY|SENSITIVITY|SEQUENCE|SERVER|SERVICE|SIGNATURE|STATISTICS|SYMMETRIC|SYNONYM|TABLE|TRIGGER|TYPE|USER|VIEW|WORKLOAD|XML) /;

/** These extend to the end of the batch. */
const routine = /^(?:PROC|PROCEDURE|FUNCTION|TRIGGER|VIEW)$/;

/** Returns the words outside of parentheses. The end of a query in parentheses has its own key. */
function outerWords(words: readonly Word[]): Word[] {
    let isQuery = false;
    const outer: Word[] = [];
    for (const [index, word] of words.entries()) {
        if (word.depth === 0) {
            isQuery = word.key === "(" ? words[index + 1]?.key === "SELECT" : isQuery;
            outer.push(word.key === ")" && isQuery ? { ...word, key: "(SELECT)" } : word);
        }
    }
    return outer;
}

const keyAt = (words: readonly Word[], at: number): string => words[at]?.key ?? "";

/** Whether a word is a label such as `again:`, unlike `TYPE::t`. */
const isLabel = (words: readonly Word[], at: number): boolean =>
    words[at]!.kind !== "sign" && keyAt(words, at + 1) === ":" && keyAt(words, at + 2) !== ":" && keyAt(words, at - 1) !== ":";

/** Whether a statement may start at a word, judging by the word and its neighbours. */
function mayBegin(words: readonly Word[], at: number): boolean {
    const [key, next] = [keyAt(words, at), keyAt(words, at + 1)];
    // Most words can't start a statement.
    if (!verbs.has(key) && !phrases[key] && next !== ":") {
        return false;
    }
    const [afterNext, before] = [keyAt(words, at + 2), keyAt(words, at - 1)];
    if (carriesOn.test(before) || (before === "ALL" && keyAt(words, at - 2) === "UNION") || next === "=") {
        return false;
    }
    switch (key) {
        case "DELETE":
        case "UPDATE":
            // `ON DELETE CASCADE`, but not an `ON` at the end of a statement.
            return before !== "ON" || !/^(?:CASCADE|NO|SET)$/.test(next);
        case "FETCH":
            // `OFFSET 10 ROWS FETCH NEXT 5 ROWS ONLY`
            return !/^ROWS?$/.test(before) || afterNext === "FROM" || !/^(?:FIRST|NEXT)$/.test(next);
        case "IF":
            // `DROP TABLE IF EXISTS t`
            return next !== "EXISTS" || afterNext === "(";
        case "MERGE":
            return !/^(?:JOIN|RANGE)$/.test(next);
        case "REVERT":
            // `EXECUTE AS USER = 'u' WITH NO REVERT`
            return before !== "NO";
        case "SET":
            return next !== "(";
        default: {
            const isPhrase = phrases[key]?.test(next) || (key === "THROW" && verbs.has(next));
            return verbs.has(key) || (isPhrase && !beforeColumn.test(before)) || isLabel(words, at);
        }
    }
}

/** Whether a new statement starts at a word, after one that starts with `head`. */
function beginsAnother(words: readonly Word[], head: number, at: number): boolean {
    const key = keyAt(words, at);
    const has = (part: RegExp): boolean => words.slice(head + 1, at).some((word) => part.test(word.key));
    if (!mayBegin(words, at)) {
        return false;
    }
    switch (keyAt(words, head)) {
        case "INSERT":
            return !/^(?:SELECT|EXEC|EXECUTE)$/.test(key) || has(/^(?:VALUES|SELECT|EXEC|EXECUTE|\(SELECT\))$/);
        case "UPDATE":
            return key !== "SET" || has(/^(?:SET|STATISTICS)$/);
        case "MERGE":
            return key !== "SET" || keyAt(words, at - 1) !== "UPDATE";
        case "GRANT":
        case "REVOKE":
        case "DENY":
            return has(/^(?:TO|FROM)$/);
        case "CREATE":
            // `BLOCK PREDICATE s.f(a) ON t AFTER UPDATE`
            return keyAt(words, head + 1) !== "SECURITY" || !/^(?:AFTER|BEFORE)$/.test(keyAt(words, at - 1));
        case "ALTER":
            return beginsBehindAlter(words, head, at, has);
        default:
            return true;
    }
}

/** Whether a list of triggers has its table after it, unlike the one in `ALTER TABLE t DISABLE TRIGGER a, b`. */
function namesTable(words: readonly Word[], first: number): boolean {
    let at = first + 1;
    while (/^[.,]$/.test(keyAt(words, at))) {
        at += 2;
    }
    return keyAt(words, at) === "ON";
}

function beginsBehindAlter(words: readonly Word[], head: number, at: number, has: (part: RegExp) => boolean): boolean {
    const [object, before, next] = [keyAt(words, head + 1), keyAt(words, at - 1), keyAt(words, at + 1)];
    switch (keyAt(words, at)) {
        case "ALTER":
        case "DROP":
            return objects.test(`${next} ${keyAt(words, at + 2)} ${keyAt(words, at + 3)} `);
        case "SET":
            // `ON DELETE SET NULL`, and statements with settings that have no parentheses.
            return (
                !/^(?:DELETE|UPDATE)$/.test(before)
                && (next.startsWith("@")
                    || !/^(?:DATABASE|FULLTEXT|SERVER)$/.test(object)
                    || has(/^(?:ADD|CLEAR|COLLATE|DISABLE|ENABLE|MODIFY|REBUILD|REMOVE|REORGANIZE|SET|START|STOP|WITH)$/))
            );
        case "DISABLE":
        case "ENABLE":
            return object !== "TABLE" || namesTable(words, at + 2);
        case "DENY":
        case "GRANT":
            // `ALTER AVAILABILITY GROUP g GRANT CREATE ANY DATABASE`
            return object !== "AVAILABILITY" || next !== "CREATE";
        default:
            return before !== "GOVERNOR";
    }
}

/** Whether this is the end of a block or a CASE, unlike `GENERATED ALWAYS AS ROW END`. */
const isEnd = (words: readonly Word[], at: number): boolean =>
    keyAt(words, at) === "END" && keyAt(words, at - 1) !== "ROW" && keyAt(words, at + 1) !== "CONVERSATION";

/** Returns the index after a statement that contains no others. */
function pastSimple(words: readonly Word[], first: number): number {
    let head = first;
    let cases = 0;
    for (let at = first + 1; at < words.length; at++) {
        const key = keyAt(words, at);
        // `EXEC p;2` calls the second procedure with this name.
        if (key === ";" && !/^\d/.test(keyAt(words, at + 1))) {
            return at + 1;
        }
        const ends = isEnd(words, at);
        if (
            keyAt(words, head) === "WITH"
                ? /^(?:SELECT|INSERT|UPDATE|DELETE|MERGE)$/.test(key)
                : key === "WITH" && keyAt(words, at - 1) === "FOR"
        ) {
            // The verb after a WITH decides the kind of statement.
            head = at;
        } else if (cases === 0 && (key === "ELSE" || ends || beginsAnother(words, head, at))) {
            return at;
        }
        cases += key === "CASE" ? 1 : ends ? -1 : 0;
    }
    return words.length;
}

/** Whether a BEGIN opens a block, and not, for example, a transaction. */
const isBlock = (words: readonly Word[], at: number): boolean =>
    keyAt(words, at) === "BEGIN" && !/^(?:TRAN|TRANSACTION|DISTRIBUTED|DIALOG|CONVERSATION)$/.test(keyAt(words, at + 1));

/** Returns the index after the block that starts at `first`. A TRY includes its CATCH. */
function pastBlock(words: readonly Word[], first: number): number {
    let depth = 0;
    for (let at = first; at < words.length; at++) {
        if (keyAt(words, at) === "CASE" || isBlock(words, at)) {
            depth++;
        } else if (isEnd(words, at) && --depth === 0) {
            const part = keyAt(words, at + 1);
            const end = at + (/^(?:TRY|CATCH)$/.test(part) ? 2 : 1);
            const next = keyAt(words, end) === ";" ? end + 1 : end;
            return part === "TRY" && keyAt(words, next) === "BEGIN" && keyAt(words, next + 1) === "CATCH" ? pastBlock(words, next) : next;
        }
    }
    return words.length;
}

/** Returns the index of the statement after the condition of an IF or WHILE. */
function pastCondition(words: readonly Word[], first: number): number {
    let cases = 0;
    for (let at = first + 1; at < words.length; at++) {
        const key = keyAt(words, at);
        // `IF UPDATE(price)` in a trigger checks whether a column has changed.
        const begins =
            (key === "WITH" && /^(?:AS|\()$/.test(keyAt(words, at + 2)))
            || (mayBegin(words, at) && (key !== "UPDATE" || keyAt(words, at + 1) !== "("));
        // In `IF a = 1 THEN SET @b = 1 END`, no statement was found.
        if (cases === 0 && (begins || key === "END")) {
            return at;
        }
        cases += key === "CASE" ? 1 : key === "END" ? -1 : 0;
    }
    return words.length;
}

const beginsRoutine = (words: readonly Word[], at: number): boolean =>
    /^(?:CREATE|ALTER)$/.test(keyAt(words, at)) && routine.test(keyAt(words, keyAt(words, at + 1) === "OR" ? at + 3 : at + 1));

/** Returns the index after a statement and everything inside it. */
function pastStatement(words: readonly Word[], first: number): number {
    if (beginsRoutine(words, first)) {
        return words.length;
    }
    for (let at = first; ; at++) {
        while (/^(?:IF|WHILE)$/.test(keyAt(words, at))) {
            at = pastCondition(words, at);
        }
        at = isBlock(words, at) ? pastBlock(words, at) : pastSimple(words, at);
        if (keyAt(words, at) !== "ELSE") {
            return Math.min(at, words.length);
        }
    }
}

/** Returns the start of a routine's body, which is after its AS. The AS in `EXECUTE AS OWNER` or `@a AS int` doesn't count. */
function bodyOf(words: readonly Word[], first: number): number {
    for (let at = first + 2; at < words.length; at++) {
        if (isBlock(words, at)) {
            return at;
        }
        if (keyAt(words, at) === "AS" && !/^(?:EXEC|EXECUTE|@.*)$/.test(keyAt(words, at - 1))) {
            // The code of CLR routines isn't in the script.
            return keyAt(words, at + 1) === "EXTERNAL" ? words.length : at + 1;
        }
    }
    return words.length;
}

/** Returns the statements in a batch, including nested ones. */
function* statementsWithin(words: readonly Word[]): Generator<{ first: number; next: number; isSimple: boolean }, void> {
    for (let at = 0; at < words.length;) {
        const key = keyAt(words, at);
        if (/^(?:;|ELSE)$/.test(key) || isEnd(words, at) || isBlock(words, at)) {
            const next = keyAt(words, at + 1);
            // BEGIN ATOMIC WITH (...)
            at += /^(?:TRY|CATCH)$/.test(next) ? 2 : next === "ATOMIC" ? 5 : 1;
            continue;
        }
        const first = at;
        const isRoutine = beginsRoutine(words, at);
        const isSimple = !isRoutine && !/^(?:IF|WHILE)$/.test(key);
        at = isRoutine ? bodyOf(words, at) : isSimple ? pastSimple(words, at) : pastCondition(words, at);
        yield { first, next: at, isSimple };
    }
}

/**
 * Returns the starts of all statements, including nested ones. An IF or WHILE counts as its own statement, and so does a routine up to its
 * AS.
 */
export function startsOfStatements(words: readonly Word[]): number[] {
    const outer = outerWords(words);
    return Array.from(statementsWithin(outer), ({ first }) => outer[first]!.start);
}

export const statementStarts = (text: string, { start, end }: Span): number[] => startsOfStatements(wordsIn(text, "mssql", start, end));

/** Returns the statements in a batch that contain no others, without their semicolons, and the conditions of IF and WHILE. */
export function statementsAndConditions(words: readonly Word[]): (Span & { isCondition: boolean })[] {
    const outer = outerWords(words);
    let index = 0;
    return [...statementsWithin(outer)].flatMap(({ first, next, isSimple }) => {
        const isCondition = !isSimple && /^(?:IF|WHILE)$/.test(keyAt(outer, first));
        const begin = outer[isCondition ? first + 1 : first];
        const behind = outer[keyAt(outer, next - 1) === ";" && next - 1 > first ? next - 1 : next]?.start ?? Infinity;
        while (index < words.length && words[index]!.start < behind) {
            index += 1;
        }
        const isThere = (isSimple || isCondition) && begin !== undefined && begin.start < behind;
        return isThere ? [{ start: begin.start, end: words[index - 1]!.end, isCondition }] : [];
    });
}

export const simpleStatements = (words: readonly Word[]): Span[] =>
    statementsAndConditions(words).filter(({ isCondition }) => !isCondition);

/** In characters: the beginning of a batch, with enough comments before its first word. */
const longestHead = 5000;

/** Returns the end of a batch's code, without the comments and white space behind it. */
function codeEnd(text: string, { start, end }: Span): number {
    let last = withoutBlanksBehind(text, start, end);
    for (const quiet of quietStretches(text, lexisOf.mssql, start, end).toReversed()) {
        if (quiet.end < last || commentEnd(text, quiet.start, lexisOf.mssql) === quiet.start) {
            break;
        }
        last = withoutBlanksBehind(text, start, quiet.start);
    }
    return last;
}

/** Returns the statements in a SQL Server batch. Few of them end with a semicolon, so their words show where the next one starts. */
export function batchStatements(text: string, { start, end }: Span): Span[] {
    const head = wordsIn(text, "mssql", start, Math.min(end, start + longestHead));
    if (beginsRoutine(head, 0)) {
        // It extends to the end of the batch, and may be too long to be read after each move of the cursor.
        return [{ start: head[0]!.start, end: codeEnd(text, { start, end }) }];
    }
    const words = outerWords(wordsIn(text, "mssql", start, end));
    const statements: Span[] = [];
    for (let at = 0; at < words.length;) {
        const first = at;
        at = keyAt(words, at) === ";" ? at + 1 : pastStatement(words, at);
        if (keyAt(words, first) !== ";") {
            statements.push({ start: words[first]!.start, end: words[at - 1]!.end });
        }
    }
    return statements;
}
