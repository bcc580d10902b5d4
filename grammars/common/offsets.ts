/**
 * The runtime counts code points; editors and strings count UTF-16 units. The two differ after the first character outside the basic plane.
 * This converts one into the other.
 */
export function utf16Offsets(text: string): (codePoints: number) => number {
    const wide: number[] = [];
    let units = 0;
    for (const match of text.matchAll(/[\u{10000}-\u{10FFFF}]/gu)) {
        wide.push(match.index - wide.length);
        units += 1;
    }
    if (units === 0) {
        return (codePoints) => codePoints;
    }
    return (codePoints) => {
        let low = 0;
        let high = wide.length;
        while (low < high) {
            const middle = (low + high) >> 1;
            if (wide[middle]! < codePoints) {
                low = middle + 1;
            } else {
                high = middle;
            }
        }
        return codePoints + low;
    };
}
