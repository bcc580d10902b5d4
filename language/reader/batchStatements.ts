import type { Span } from "./pieces.ts";
import { wordsIn, type Word } from "./words.ts";

const verbs = new Set(
    `ALTER BACKUP BEGIN BREAK BULK CHECKPOINT CLOSE COMMIT CONTINUE CREATE DBCC DEALLOCATE DECLARE DELETE DENY DISABLE DROP ENABLE EXEC
    EXECUTE FETCH GOTO GRANT IF INSERT KILL MERGE OPEN PRINT RAISERROR RECEIVE RECONFIGURE RESTORE RETURN REVERT REVOKE ROLLBACK SAVE SELECT SEND SET
    SHUTDOWN THROW TRUNCATE UPDATE USE WAITFOR WHILE`.split(/\s+/),
);

/** Behind these a verb goes on with its statement. */
const carriesOn = /^(?:UNION|EXCEPT|INTERSECT|FOR|AS|THEN|MATCHED|WITH|NO|INNER|LEFT|RIGHT|FULL|,|\.|=)$/;
/** What may hold one query or data change as its main part. */
const heads = /^(?:INSERT|WITH)$/;
const mainParts = /^(?:SELECT|VALUES|EXEC|EXECUTE|INSERT|UPDATE|DELETE|MERGE)$/;
/** They take the rest of the batch. */
const routine = /^(?:PROC|PROCEDURE|FUNCTION|TRIGGER|VIEW)$/;

/** What ALTER changes within its object by another ALTER or DROP. */
const partOfObject =
    /^(?:ACTIVATION|BLOCK|COLUMN|CONSTRAINT|ENCRYPTION|FILE|FILTER|HIDDEN|INDEX|MASKED|MEMBER|NOT|PERIOD|PERSISTED|ROWGUIDCOL|SPARSE|TARGET)$/;
/** What SET never changes within an object. */
const sessionSetting =
    /^(?:@.*|NOCOUNT|XACT_ABORT|IDENTITY_INSERT|STATISTICS|TRANSACTION|ROWCOUNT|SHOWPLAN\w*|LOCK_TIMEOUT|DATEFORMAT|DATEFIRST)$/;

/** Whether a verb begins another statement behind the words of one. */
function beginsAnother(words: readonly Word[], first: number, at: number, hasMain: boolean): boolean {
    const { key } = words[at]!;
    const head = words[first]!.key;
    const before = words[at - 1]!.key;
    const next = words[at + 1]?.key ?? "";
    // `ON DELETE CASCADE`, and not `ON` at the end of a statement.
    const isReferenceAction = before === "ON" && /^(?:CASCADE|NO|SET)$/.test(next);
    const isCombined = before === "ALL" && words[at - 2]?.key === "UNION";
    const isCondition = key !== "IF" || next !== "EXISTS" || words[at + 2]?.key === "(";
    if (!verbs.has(key) || carriesOn.test(before) || isCombined || isReferenceAction || !isCondition || next === "=") {
        return false;
    }
    if (key === "SET" && /^(?:UPDATE|MERGE|WITH)$/.test(head)) {
        const last = words.findLastIndex((word, index) => index < at && /^(?:SET|UPDATE)$/.test(word.key));
        return last < first || words[last]!.key === "SET" || words[last + 1]!.key === "STATISTICS";
    }
    switch (head) {
        case "GRANT":
        case "REVOKE":
        case "DENY":
            return words.slice(first, at).some((word) => /^(?:TO|FROM)$/.test(word.key));
        case "ALTER":
            return /^(?:ALTER|DROP)$/.test(key)
                ? !partOfObject.test(next)
                : key === "SET"
                  ? sessionSetting.test(next)
                  : !/^(?:ENABLE|DISABLE|MERGE)$/.test(key) && before !== "GOVERNOR";
        default:
            return !(heads.test(head) && !hasMain && mainParts.test(key)) && !(key === "FETCH" && /^ROWS?$/.test(before));
    }
}

/** Whether something ends there, and not `GENERATED ALWAYS AS ROW END`. */
const isEnd = (words: readonly Word[], at: number): boolean => words[at]!.key === "END" && words[at - 1]?.key !== "ROW";

/** The index behind a statement that holds no others. */
function pastSimple(words: readonly Word[], first: number): number {
    let hasMain = false;
    let cases = 0;
    for (let at = first + 1; at < words.length; at++) {
        const { key } = words[at]!;
        if (key === ";") {
            return at + 1;
        }
        const ends = isEnd(words, at);
        if (cases === 0 && (key === "ELSE" || ends || beginsAnother(words, first, at, hasMain))) {
            return at;
        }
        cases += key === "CASE" ? 1 : ends ? -1 : 0;
        hasMain ||= mainParts.test(key);
    }
    return words.length;
}

/** Whether a BEGIN opens a block, and not a transaction or the like. */
const isBlock = (words: readonly Word[], at: number): boolean =>
    words[at]?.key === "BEGIN" && !/^(?:TRAN|TRANSACTION|DISTRIBUTED|DIALOG|CONVERSATION)$/.test(words[at + 1]?.key ?? "");

/** The index behind the block that begins at another. A TRY takes its CATCH along. */
function pastBlock(words: readonly Word[], first: number): number {
    let depth = 0;
    for (let at = first; at < words.length; at++) {
        const { key } = words[at]!;
        const next = words[at + 1]?.key;
        if (key === "CASE" || isBlock(words, at)) {
            depth++;
        } else if (key === "END" && next !== "CONVERSATION") {
            depth--;
        }
        if (key === "END" && depth === 0 && !(next === "TRY" && words[at + 2]?.key === "BEGIN")) {
            const end = at + (next === "TRY" || next === "CATCH" ? 2 : 1);
            return words[end]?.key === ";" ? end + 1 : end;
        }
    }
    return words.length;
}

/** The index of the statement that an IF or WHILE decides about. */
function pastCondition(words: readonly Word[], first: number): number {
    let cases = 0;
    for (let at = first + 1; at < words.length; at++) {
        const { key } = words[at]!;
        if (cases === 0 && verbs.has(key) && words[at + 1]?.key !== "(") {
            return at;
        }
        cases += key === "CASE" ? 1 : key === "END" ? -1 : 0;
    }
    return words.length;
}

const beginsRoutine = (words: readonly Word[], at: number): boolean =>
    /^(?:CREATE|ALTER)$/.test(words[at]!.key) && routine.test(words[words[at + 1]?.key === "OR" ? at + 3 : at + 1]?.key ?? "");

/** The index behind a statement with all that it holds. */
function pastStatement(words: readonly Word[], first: number): number {
    if (beginsRoutine(words, first)) {
        return words.length;
    }
    for (let at = first; ; at++) {
        while (/^(?:IF|WHILE)$/.test(words[at]?.key ?? "")) {
            at = pastCondition(words, at);
        }
        at = isBlock(words, at) ? pastBlock(words, at) : pastSimple(words, at);
        if (words[at]?.key !== "ELSE") {
            return Math.min(at, words.length);
        }
    }
}

/** Where statements begin, also within others. An IF or WHILE, and a routine up to its AS, count as one of their own. */
export function statementStarts(text: string, { start, end }: Span): number[] {
    const words = wordsIn(text, "mssql", start, end).filter(({ depth }) => depth === 0);
    const starts: number[] = [];
    for (let at = 0; at < words.length;) {
        const { key } = words[at]!;
        if (/^(?:;|ELSE|END)$/.test(key) || isBlock(words, at)) {
            at += /^(?:TRY|CATCH)$/.test(words[at + 1]?.key ?? "") ? 2 : 1;
            continue;
        }
        starts.push(words[at]!.start);
        if (beginsRoutine(words, at)) {
            const body = words.findIndex((word, index) => index > at && word.key === "AS");
            at = body < 0 ? words.length : body + 1;
        } else {
            at = /^(?:IF|WHILE)$/.test(key) ? pastCondition(words, at) : pastSimple(words, at);
        }
    }
    return starts;
}

/** The statements of a SQL Server batch. Few have a mark at their end, so words tell where the next begins. */
export function batchStatements(text: string, { start, end }: Span): Span[] {
    const words = wordsIn(text, "mssql", start, end).filter(({ depth }) => depth === 0);
    const statements: Span[] = [];
    for (let at = 0; at < words.length;) {
        const first = at;
        at = words[at]!.key === ";" ? at + 1 : pastStatement(words, at);
        if (words[first]!.key !== ";") {
            statements.push({ start: words[first]!.start, end: words[at - 1]!.end });
        }
    }
    return statements;
}
