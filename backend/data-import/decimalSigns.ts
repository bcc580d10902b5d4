import type { ColumnFacts } from "./columnFacts.ts";

export interface DecimalSigns {
    /** Whether the file's numbers have a decimal comma, for columns that don't show it. */
    decimalComma: boolean;
    /** Whether a column's numbers have one, and whether only the user knows. */
    of(column: ColumnFacts): { decimalComma: boolean; isOpen: boolean };
}

/**
 * Finds out how the numbers of a file are written. Most columns show it themselves. If a column has only numbers such as "1.234", it is
 * read like the others, unless these don't settle it. `delimiter` is that of a text file, and `known` the user's answer.
 */
export function decimalSigns(columns: readonly ColumnFacts[], delimiter: string | undefined, known: boolean | undefined): DecimalSigns {
    // Columns of texts may have some numbers, too.
    const numbers = columns.filter((column) => !column.isText);
    const fractions = new Set<string>(numbers.flatMap(({ decimalSign }) => decimalSign ?? []));
    const groups = new Set(numbers.flatMap(({ groupings }) => groupings));
    // With commas between the values, "1,2" is a list unless most numbers have a decimal comma.
    const hasLists = delimiter === "," && numbers.reduce((sum, { comma, point }) => sum + comma.own - point.own, 0) <= 0;
    if (hasLists) {
        fractions.delete(",");
    }
    const isAnyOpen = columns.some(({ openNumber }) => openNumber !== undefined);
    const decimalComma = known ?? (fractions.has(",") || (fractions.size === 0 && delimiter === ";" && isAnyOpen));

    /** Whether the sign in numbers such as "1.234" is between thousands; undefined if the file doesn't show it. */
    function isBetweenThousands(sign: string): boolean | undefined {
        const isFraction = fractions.has(sign);
        const isGroup = groups.has(sign);
        // With semicolons between the values, decimal commas are usual, even if codes or coordinates have a point.
        const isUsual = sign === "," && delimiter === ";";
        if (fractions.size > 1 || (isFraction && isGroup)) {
            return isUsual && !isGroup ? false : undefined;
        }
        if (isFraction || isGroup) {
            return isGroup;
        }
        return fractions.size > 0 && groups.size === 0 && !isUsual ? true : delimiter === "," ? sign === "," : undefined;
    }

    return {
        decimalComma,
        of({ decimalSign, openNumber }) {
            if (decimalSign !== undefined && !(hasLists && decimalSign === ",")) {
                return { decimalComma: decimalSign === ",", isOpen: false };
            }
            const sign = openNumber?.includes(",") ? "," : ".";
            const isSettled = openNumber === undefined || delimiter === undefined || known !== undefined;
            const isThousands = isSettled ? undefined : isBetweenThousands(sign);
            return isThousands === undefined
                ? { decimalComma, isOpen: !isSettled }
                : { decimalComma: isThousands === (sign === "."), isOpen: false };
        },
    };
}
