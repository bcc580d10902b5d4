/** A number of 32 bits in the fewest digits that give it again. */
export function singleText(value: number): string {
    for (let digits = 6; digits < 9; digits++) {
        const short = Number(value.toPrecision(digits));
        if (Math.fround(short) === value) {
            return String(short);
        }
    }
    return String(Number(value.toPrecision(9)));
}
