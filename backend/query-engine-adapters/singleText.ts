/** Formats a 32-bit number with the fewest digits that still identify it. */
export function singleText(value: number): string {
    for (let digits = 6; digits < 9; digits++) {
        const short = Number(value.toPrecision(digits));
        if (Math.fround(short) === value) {
            return String(short);
        }
    }
    return String(Number(value.toPrecision(9)));
}
