import { checkComparable, writtenPeriod } from "../comparedValues.ts";
import { columnValue } from "./columnValue.ts";
import type { ColumnFilter } from "./queryBuilder/tableQuery.ts";
import type { ExplorerColumn } from "./requests.ts";
import type { StatementValues, TableExplorerProvider } from "./tableExplorerProvider.ts";

interface Moments {
    from: string;
    /** The first moment after the period. Undefined if it is later than the engine supports. */
    to: string | undefined;
}

/** The limits of the period that a written time stands for, as the engine writes them. */
function momentsOf(provider: TableExplorerProvider, text: string, kind: string): Moments | undefined {
    const period = writtenPeriod(text, kind);
    const isDate = kind === "date";
    const written = (time: Date): string | undefined => {
        const whole = time.toISOString();
        if (whole.startsWith("+")) {
            return provider.hasLaterYears ? `${whole.slice(2, isDate ? 12 : 21).replace("T", " ")}` : undefined;
        }
        // If times are stored as texts, a time without seconds sorts before the same one with seconds. A year alone would be a number.
        const length = provider.hasTimesAsTexts ? Math.max(5, text.length) : isDate ? 10 : 19;
        return whole.slice(0, length).replace("T", text.includes("T") ? "T" : " ");
    };
    return period && { from: written(period.from)!, to: written(period.to) };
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
            const moments = momentsOf(provider, value.trim(), column.kind);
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
            if (provider.convertsAnyText) {
                checkComparable(column.kind, value);
            }
            const shown = provider.asShown?.(name, column) ?? { name, column };
            const sign = { equal: not ? "<>" : "=", less: not ? ">=" : "<", more: not ? "<=" : ">" }[is];
            const compared = `${shown.name} ${sign} ${provider.value(shown.column, columnValue(shown.column, value), values)}`;
            return orNull ? `(${compared}${orNull})` : compared;
        }
    }
}
