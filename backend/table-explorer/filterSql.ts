import { columnValue } from "./columnValue.ts";
import type { ColumnFilter } from "./queryBuilder/tableQuery.ts";
import type { ExplorerColumn } from "./requests.ts";
import type { StatementValues, TableExplorerProvider } from "./tableExplorerProvider.ts";

/** A year, month, day, minute or second. There is no form for an hour alone. */
const stretch = /^(\d{4})(?:-(\d\d)(?:-(\d\d)(?:([ T])(\d\d):(\d\d)(?::(\d\d))?)?)?)?$/;

interface Moments {
    from: string;
    /** The first moment after the period. Undefined if it is later than the engine supports. */
    to: string | undefined;
}

/** The period that a written time stands for: everything that begins with it. Undefined for exact times and invalid dates. */
function momentsOf(provider: TableExplorerProvider, text: string, isDate: boolean): Moments | undefined {
    const [found, year, month, day, sign = " ", ...clock] = stretch.exec(text.trim()) ?? [];
    if (found === undefined || (isDate && day !== undefined)) {
        return undefined;
    }
    const given = [year, month, day, ...clock].flatMap((part) => (part === undefined ? [] : Number(part)));
    const written = (more: 0 | 1): string | undefined => {
        const [y = 0, mo = 1, d = 1, h = 0, mi = 0, s = 0] = given.map((part, at) => part + (at === given.length - 1 ? more : 0));
        const time = new Date(0);
        time.setUTCFullYear(y, mo - 1, d);
        time.setUTCHours(h, mi, s);
        const whole = time.toISOString();
        if (whole.startsWith("+")) {
            return provider.hasLaterYears ? `${whole.slice(2, isDate ? 12 : 21).replace("T", " ")}` : undefined;
        }
        // If times are stored as texts, a time without seconds sorts before the same one with seconds. A year alone would be a number.
        const length = provider.hasTimesAsTexts ? Math.max(5, found.length) : isDate ? 10 : 19;
        return whole.slice(0, length).replace("T", sign);
    };
    const from = written(0);
    const isReal = from?.startsWith(found) === true && given[0] !== 0;
    return isReal ? { from, to: written(1) } : undefined;
}

/** Escapes the characters that have a special meaning in LIKE. */
const escaped = ({ hasLetterChoices }: TableExplorerProvider, text: string): string =>
    text.replaceAll(hasLetterChoices ? /[!%_[]/g : /[!%_]/g, "!$&");

/** The text in lower case, in upper case, and with a capital first letter. */
function spellingsOf(text: string): string[] {
    const small = text.toLowerCase();
    const [first = "", ...rest] = small;
    return /^[ -~]*$/.test(text) ? [text] : [...new Set([text, small, text.toUpperCase(), first.toUpperCase() + rest.join("")])];
}

/** Writes a filter as a condition in the engine's SQL. */
export function filterSql(
    provider: TableExplorerProvider,
    name: string,
    column: ExplorerColumn,
    { is, not, value = "" }: ColumnFilter,
    values: StatementValues,
): string {
    const orNull = not && column.nullable && (is === "equal" || is === "contained") ? ` OR ${name} IS NULL` : "";
    const write = (text: string): string => provider.value(column, columnValue(column, text), values);
    switch (is) {
        case "null":
            return `${name} IS ${not ? "NOT " : ""}NULL`;
        case "contained": {
            const spellings = provider.foldsOnlyAscii ? spellingsOf(value) : [value];
            const like = spellings
                .map((text) => {
                    const pattern = provider.value({ type: "text", kind: "text" }, `%${escaped(provider, text)}%`, values);
                    return provider.like(provider.textOf(name, column), pattern);
                })
                .join(" OR ");
            return not ? `(NOT (${like})${orNull})` : `(${like})`;
        }
        case "equal":
        case "less":
        case "more": {
            const isTime = column.kind === "timestamp" || column.kind === "instant" || column.kind === "date";
            const moments = isTime ? momentsOf(provider, value, column.kind === "date") : undefined;
            if (moments) {
                const { from, to } = moments;
                const inside = (): string => `${name} >= ${write(from)}`;
                const before = (): string => `${name} < ${write(from)}`;
                const behind = (): string => (to === undefined ? "1 = 0" : `${name} >= ${write(to)}`);
                const notBehind = (): string => (to === undefined ? `${name} IS NOT NULL` : `${name} < ${write(to)}`);
                switch (is) {
                    case "equal":
                        return not ? `(${before()} OR ${behind()}${orNull})` : `(${inside()} AND ${notBehind()})`;
                    case "less":
                        return not ? inside() : before();
                    case "more":
                        return not ? notBehind() : behind();
                }
            }
            const shown = provider.asShown?.(name, column) ?? { name, column };
            const sign = { equal: not ? "<>" : "=", less: not ? ">=" : "<", more: not ? "<=" : ">" }[is];
            const compared = `${shown.name} ${sign} ${provider.value(shown.column, columnValue(shown.column, value), values)}`;
            return orNull ? `(${compared}${orNull})` : compared;
        }
    }
}
