import type { ColumnFacts } from "./columnFacts.ts";
import type { RowsKnown } from "./requests.ts";

export interface DecimalSigns {
    /** Whether the file's numbers have a decimal comma, for columns that don't show it. */
    decimalComma: boolean;
    /** Whether a column's numbers have one, and whether only the user knows. */
    of(column: ColumnFacts): { decimalComma: boolean; isOpen: boolean };
}

/**
 * Finds out how the numbers of a file are written. Most columns show it themselves. If a column has only numbers such as "1.234", it is
 * read like the others, unless these don't settle it. `delimiter` is that of a text file, and the last argument has the user's choices.
 */
export function decimalSigns(
    columns: readonly ColumnFacts[],
    delimiter: string | undefined,
    { decimalComma: chosen, thousands = {} }: RowsKnown,
): DecimalSigns {
    const numbers = columns.filter(({ hasNumbers }) => hasNumbers);
    // With semicolons between the values, commas are surely decimal ones.
    const sure = numbers.filter(({ mayBeNoNumbers, decimalSign }) => !mayBeNoNumbers || (delimiter === ";" && decimalSign === ","));
    const fractions = new Set<string>(sure.flatMap(({ decimalSign }) => decimalSign ?? []));
    const groups = new Set(numbers.flatMap(({ groupings }) => groupings));
    // With commas between the values, "1,2" is a list unless most numbers have a decimal comma.
    const hasLists = delimiter === "," && numbers.reduce((sum, { comma, point }) => sum + comma.own - point.own, 0) <= 0;
    if (hasLists) {
        fractions.delete(",");
    }
    const isAnyOpen = columns.some(({ openNumber }) => openNumber !== undefined);
    const answer = thousands["."] ?? (thousands[","] === undefined ? undefined : !thousands[","]);
    const decimalComma = chosen ?? (fractions.has(",") || (fractions.size === 0 && (answer ?? (delimiter === ";" && isAnyOpen))));

    /** Whether the sign in numbers such as "1.234" is between thousands; undefined if the file doesn't show it. */
    function isBetweenThousands(sign: string): boolean | undefined {
        const isFraction = fractions.has(sign);
        if (groups.has(sign)) {
            return isFraction ? undefined : true;
        }
        if (isFraction) {
            // With semicolons between the values, decimal commas are usual, even if codes or coordinates have a point.
            const isSure = sign === "," ? delimiter === ";" || (delimiter !== "," && fractions.size === 1) : fractions.size === 1;
            return isSure ? false : undefined;
        }
        if (delimiter === "," && (fractions.size === 0 || groups.size > 0)) {
            return sign === ",";
        }
        // If no number is long enough for groups, this may be the only column that has them.
        return fractions.size > 0 && groups.size === 0 && !(sign === "," && delimiter === ";") ? true : undefined;
    }

    return {
        decimalComma,
        of({ decimalSign, openNumber }) {
            if (decimalSign !== undefined && !(hasLists && decimalSign === ",")) {
                return { decimalComma: decimalSign === ",", isOpen: false };
            }
            if (openNumber === undefined || delimiter === undefined) {
                return { decimalComma, isOpen: false };
            }
            const sign = openNumber.includes(",") ? "," : ".";
            const isThousands = thousands[sign] ?? (chosen === undefined ? isBetweenThousands(sign) : chosen === (sign === "."));
            return isThousands === undefined
                ? { decimalComma, isOpen: true }
                : { decimalComma: isThousands === (sign === "."), isOpen: false };
        },
    };
}
