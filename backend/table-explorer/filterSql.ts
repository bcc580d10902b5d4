import { columnValue } from "./columnValue.ts";
import type { ColumnFilter } from "./queryBuilder/tableQuery.ts";
import type { ExplorerColumn } from "./requests.ts";
import type { StatementValues, TableExplorerProvider } from "./tableExplorerProvider.ts";

/** A year, a month, a day, a minute or a second. */
const stretch = /^(\d{4})(?:-(\d\d)(?:-(\d\d)(?:[ T](\d\d):(\d\d)(?::(\d\d))?)?)?)?$/;

/** The first moment of what was written, and the first one behind it; nothing for a moment with parts of a second or a zone. */
function momentsOf(text: string, isDate: boolean): [from: string, to: string] | undefined {
    const [found, year, month, day, hour, minute, second] = stretch.exec(text.trim()) ?? [];
    if (found === undefined) {
        return undefined;
    }
    const given = [year, month, day, hour, minute, second].map((part) => (part === undefined ? undefined : Number(part)));
    const finest = given.findLastIndex((part) => part !== undefined && !Number.isNaN(part));
    // Only whole minutes are written, never whole hours.
    const written = (more: 0 | 1): string => {
        const [y = 0, mo = 1, d = 1, h = 0, mi = 0, s = 0] = given.map((part, at) =>
            part === undefined ? undefined : part + (at === finest ? more : 0),
        );
        const time = new Date(0);
        time.setUTCFullYear(y, mo - 1, d);
        time.setUTCHours(h, mi, s);
        return time
            .toISOString()
            .slice(0, isDate ? 10 : 19)
            .replace("T", " ");
    };
    return [written(0), written(1)];
}

/** What LIKE takes for a sign of its own. */
const escaped = (text: string): string => text.replaceAll(/[!%_[]/g, "!$&");

/** A word in small letters, in capitals, and with a capital in front. */
function spellingsOf(text: string): string[] {
    const small = text.toLowerCase();
    const [first = "", ...rest] = small;
    return /^[ -~]*$/.test(text) ? [text] : [...new Set([text, small, text.toUpperCase(), first.toUpperCase() + rest.join("")])];
}

/** A condition of the engine's SQL that keeps the rows which fit. */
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
                    const pattern = provider.value({ type: "text", kind: "text" }, `%${escaped(text)}%`, values);
                    return provider.like(provider.textOf(name, column), pattern);
                })
                .join(" OR ");
            return not ? `(NOT (${like})${orNull})` : `(${like})`;
        }
        case "equal":
        case "less":
        case "more": {
            const isTime = column.kind === "timestamp" || column.kind === "instant" || column.kind === "date";
            const [from, to] = (isTime && momentsOf(value, column.kind === "date")) || [undefined, undefined];
            if (from !== undefined) {
                if (is === "equal") {
                    return not
                        ? `(${name} < ${write(from)} OR ${name} >= ${write(to!)}${orNull})`
                        : `(${name} >= ${write(from)} AND ${name} < ${write(to!)})`;
                }
                return is === "less" ? `${name} ${not ? ">=" : "<"} ${write(from)}` : `${name} ${not ? "<" : ">="} ${write(to!)}`;
            }
            const sign = { equal: not ? "<>" : "=", less: not ? ">=" : "<", more: not ? "<=" : ">" }[is];
            const compared = `${name} ${sign} ${write(value)}`;
            return orNull ? `(${compared}${orNull})` : compared;
        }
    }
}
