// What the words before a position say about it.
import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";
import type { NameKind } from "./nameKinds.ts";

/** Only variables and cursors can follow these. */
const beforeVariable = /(?:^| )(?:OPEN|CLOSE|DEALLOCATE|LIMIT|OFFSET|FETCH(?: NEXT)?(?: FROM)?|FETCH (?:[^; ]+ ){1,4}INTO(?: \S+ ,)*)$/;
/** In a routine, INTO puts a query's results into variables. In SQL Server, it creates a table. */
const intoVariable = /(?:^| )(?:SELECT|EXECUTE|RETURNING) (?:(?!;|FROM|INSERT|WHERE)\S+ )*INTO(?: STRICT)?(?: \S+ ,)*$/;
/** `RAISE no_stock`, `WHEN no_stock OR`, and the pragma that assigns a number to an exception. */
export const isExceptionPlace = (before: readonly Word[]): boolean =>
    /(?:^| )(?:RAISE|WHEN|WHEN \S+ OR|EXCEPTION_INIT \()$/.test(
        before
            .slice(-3)
            .map(({ key }) => key)
            .join(" "),
    );

/** In words. */
const longestInto = 60;

export function isVariablePlace(before: readonly Word[], engine: EngineId, isInRoutine: boolean): boolean {
    const last = before
        .slice(-longestInto)
        .map(({ key }) => key || '""')
        .join(" ");
    // The variable of a loop over rows must be declared in PL/pgSQL.
    return (
        beforeVariable.test(last)
        || (isInRoutine && /(?:^|; |\b(?:BEGIN|ELSE|LOOP|THEN) )FOR(?:EACH)?$/.test(last))
        || ((engine === "oracle" || engine === "mysql" || isInRoutine) && intoVariable.test(last))
    );
}

const beginsStatement =
    /^(?:ALTER|CALL|CREATE|DECLARE|DELETE|DROP|EXEC|EXECUTE|IF|INSERT|MERGE|PRINT|RAISERROR|RETURN|SELECT|SET|THROW|UPDATE|WHILE|;)$/;

/** Returns the first word of the last statement, or of a query in parentheses. */
export function lastHead(before: readonly Word[]): string {
    let depth = before.at(-1)?.depth ?? 0;
    for (const { key, depth: own } of before.toReversed()) {
        depth = Math.min(depth, own);
        if (own <= depth && beginsStatement.test(key)) {
            return key;
        }
    }
    return "";
}

export const clause = /^(?:HAVING|SELECT|ORDER|DEFAULT|EXEC|GROUP|IF|ON|PRINT|RETURN|SET|VALUES|WHERE|WHILE|;|:=)$/;

/** Returns the last of the wanted words before a position, ignoring those in closed parentheses. */
export function clauseBefore(before: readonly Word[], wanted: RegExp): string | undefined {
    let depth = before.at(-1)?.depth ?? 0;
    for (let at = before.length - 1; at >= 0; at--) {
        const { key, depth: own } = before[at]!;
        depth = Math.min(depth, own);
        // MySQL has an IF function, and WITHIN GROUP (ORDER BY a) belongs to a function.
        const isOther = (key === "IF" && before[at + 1]?.key === "(") || (key === "GROUP" && before[at - 1]?.key === "WITHIN");
        if (own <= depth && wanted.test(key) && !isOther) {
            return key;
        }
    }
    return undefined;
}

/** A value or a name must follow these. */
export const beginsValue = /^(?:[(,=<>+*/|%-]|AND|BY|CASE|DISTINCT|ELSE|HAVING|NOT|ON|OR|SELECT|THEN|WHEN|WHERE)$/;

/** Whether a position is in a list of columns with their types. */
export const isInDefinition = (before: readonly Word[]): boolean => /^(?:ALTER|CREATE)$/.test(clauseBefore(before, beginsStatement) ?? "");

/** In words: `CREATE GLOBAL TEMPORARY TABLE`. */
const longestCreate = 5;

/** Whether a position is in a statement that defines a table. */
export function definesTable(before: readonly Word[]): boolean {
    const at = before.findLastIndex(({ key }) => /^(?:ALTER|CREATE|;)$/.test(key));
    return before.slice(at, at + longestCreate).some(({ key }) => key === "TABLE");
}

/** Except for SELECT, the last of these words is followed by a statement's tables. */
export const namesTables = /^(?:DELETE|EXEC|EXECUTE|FROM|INSERT|INTO|JOIN|MERGE|SELECT|UPDATE|USING|;)$/;

/** Whether an aggregate function may be used at a position: in the selected columns, in HAVING and in ORDER BY. */
export const mayAggregate = (before: readonly Word[]): boolean => /^(?:HAVING|ORDER|SELECT)$/.test(clauseBefore(before, clause) ?? "");

/** Such a statement can only contain columns inside a query. */
export const holdsNoColumns = /^(?:CALL|DECLARE|EXEC|EXECUTE|IF|PRINT|RAISERROR|RETURN|SET|THROW|WHILE)$/;

/** Whether a position is among the values of an INSERT, which have no source. */
export function isInValues(before: readonly Word[]): boolean {
    let depth = 0;
    for (let at = before.length - 1; at >= 0; at--) {
        const { key } = before[at]!;
        depth += key === ")" ? 1 : key === "(" ? -1 : 0;
        if (depth < 0) {
            return (
                before[at - 1]?.key === "VALUES"
                || (before[at - 1]?.key === "," && before[at - 2]?.key === ")" && isInValues(before.slice(0, at - 2)))
            );
        }
        if (depth === 0 && /^(?:SELECT|;)$/.test(key)) {
            return false;
        }
    }
    return false;
}

/** Places where the previous words are enough, although a grammar may accept any name there, or not support the words. */
const surePlaces: readonly (readonly [behind: RegExp, kind: NameKind])[] = [
    [/\b(?:DROP|ALTER|COMMENT ON) (?:MATERIALIZED )?(?:TABLE|VIEW)(?: IF EXISTS)?$/, "table"],
    [/\b(?:REFERENCES|INDEX(?: IF NOT EXISTS)? \S+ ON)$/, "table"],
    [/\bTRIGGER\b.* (?:INSERT|UPDATE|DELETE) ON$/, "table"],
    [/\b(?:DROP|ALTER) FUNCTION(?: IF EXISTS)?$/, "function"],
    [/^CALL$/, "procedure"],
    [/\bCAST \( (?:[^() ]+ )+AS$/, "type"],
];
/** In words. */
const longestSurePlace = 12;

/** Whether a type must follow in PL/pgSQL: after `DECLARE a`, or after `b CONSTANT` further down. */
export function isBehindDeclared(before: readonly Word[]): boolean {
    const block = before.findLastIndex(({ key }) => /^(?:BEGIN|DECLARE)$/.test(key));
    const first = before.findLastIndex(({ key }, index) => key === ";" || index === block) + 1;
    const [name, constant] = before.slice(first);
    const length = before.length - first;
    return before[block]?.key === "DECLARE" && name !== undefined && (length === 1 || (length === 2 && constant?.key === "CONSTANT"));
}

export function sureKinds(before: readonly Word[], isInRoutine: boolean): ReadonlySet<NameKind> | undefined {
    const last = before.slice(-longestSurePlace).map(({ key }) => key || '""');
    const [, found] = surePlaces.find(([behind]) => behind.test(last.join(" "))) ?? [];
    const kind = found ?? (isInRoutine && isBehindDeclared(before) ? "type" : undefined);
    return kind && new Set([kind]);
}

const wantsTable = /^(?:FROM|JOIN|INTO|UPDATE|TABLE)$/;

/** Returns the kinds of names that fit, judging by the previous words. */
export function guessedKinds(before: readonly Word[], isBehindOperand: boolean): ReadonlySet<NameKind> {
    const { key: last = "" } = before.at(-1) ?? {};
    const source = clauseBefore(before, /^(?:CREATE|FROM|GROUP|ORDER|SELECT|SET|VALUES|WHERE|WITH|;)$/);
    if (wantsTable.test(last) || (last === "," && source === "FROM")) {
        return new Set(["table"]);
    }
    if (last === "AS") {
        return new Set<NameKind>(source === "FROM" || source === "SELECT" ? ["new"] : []);
    }
    const isComplete = isBehindOperand && !isInDefinition(before);
    return new Set<NameKind>(before.length === 0 || isComplete ? [] : ["column", "type"]);
}
