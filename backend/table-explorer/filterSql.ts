import { comparedValue } from "../comparedValues.ts";
import { columnValue, searchedDigits } from "./columnValue.ts";
import type { ColumnFilter } from "./queryBuilder/tableQuery.ts";
import type { ExplorerColumn } from "./requests.ts";
import type { StatementValues, TableExplorerProvider } from "./tableExplorerProvider.ts";

interface Moments {
    from: string;
    /** The first moment after the period. Undefined if it is later than the engine supports. */
    to: string | undefined;
}

/** The limits of the period that a written time stands for, as the engine writes them. */
function momentsOf(provider: TableExplorerProvider, { text, period }: ReturnType<typeof comparedValue>, kind: string): Moments | undefined {
    const isDate = kind === "date";
    const written = (time: Date): string | undefined => {
        const whole = time.toISOString();
        if (kind === "time") {
            // Not every server has a time of 24:00.
            return whole.startsWith("1970-01-02") ? undefined : whole.slice(11, provider.holdsAnyText ? 11 + text.trim().length : 19);
        }
        if (whole.startsWith("+")) {
            return provider.hasLaterYears ? `${whole.slice(2, isDate ? 12 : 21).replace("T", " ")}` : undefined;
        }
        // If times are stored as texts, a time without seconds sorts before the same one with seconds. A year alone would be a number.
        const length = provider.holdsAnyText ? Math.max(5, text.trim().length) : isDate ? 10 : 19;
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

const wholeId = /^\s*\{?([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\}?\s*$/i;

/** Writes a filter as a condition in the engine's SQL. */
export function filterSql(
    provider: TableExplorerProvider,
    name: string,
    column: ExplorerColumn,
    { is: wanted, not, value: typed = "" }: ColumnFilter,
    values: StatementValues,
): string {
    if (wanted === "null" || (wanted === "equal" && typed === "" && provider.emptyIsNull)) {
        return `${name} IS ${not ? "NOT " : ""}NULL`;
    }
    // A complete id is compared, so that the server can use the index. SQLite only has texts for ids, and would tell small letters from capitals.
    const isId = !provider.holdsAnyText && /^(?:uuid|uniqueidentifier)$/i.test(column.type);
    const [, id] = (isId && wholeId.exec(typed)) || [];
    const { is, value } = id !== undefined && wanted === "contained" ? ({ is: "equal", value: id } as const) : { is: wanted, value: typed };
    const orNull = not && column.nullable && (is === "equal" || is === "contained") ? ` OR ${name} IS NULL` : "";
    const write = (text: string): string => provider.value(column, columnValue(column, text), values);
    switch (is) {
        case "contained": {
            const part = column.kind === "binary" ? searchedDigits(value) : value;
            const spellings = provider.foldsOnlyAscii ? spellingsOf(part) : [part];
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
            const compared = comparedValue(column.kind, value, is === "equal", provider.holdsAnyText);
            if (provider.holdsAnyText && is === "equal" && compared.text !== value) {
                const asDate = filterSql(provider, name, column, { column: "", is, not, value: compared.text }, values);
                return `(${name} IS ${not ? "NOT " : ""}${write(value)} ${not ? "AND" : "OR"} ${asDate})`;
            }
            const moments = momentsOf(provider, compared, column.kind);
            if (moments) {
                const { from, to } = moments;
                const clock = provider.ownClock?.(name, column);
                // With the first or last time zone, the limit holds for all values, so that an index can be used.
                const since = (time: string): string =>
                    (clock ? `${name} >= ${write(`${time} +14:00`)} AND ` : "") + `${clock ?? name} >= ${write(time)}`;
                const until = (time: string): string =>
                    (clock ? `${name} < ${write(`${time} -14:00`)} AND ` : "") + `${clock ?? name} < ${write(time)}`;
                const inside = (): string => since(from);
                const before = (): string => until(from);
                const behind = (): string => (to === undefined ? "1 = 0" : since(to));
                const notBehind = (): string => (to === undefined ? `${name} IS NOT NULL` : until(to));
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
            const condition = `${shown.name} ${sign} ${provider.value(shown.column, columnValue(shown.column, compared.text), values)}`;
            return orNull ? `(${condition}${orNull})` : condition;
        }
    }
}
