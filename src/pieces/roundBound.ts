/** Returns a round number that no value exceeds: 1, 2, 2.5 or 5 with zeros. */
export function roundBound(value: number): number {
    const size = 10 ** Math.floor(Math.log10(Math.abs(value) || 1));
    const factor = [1, 2, 2.5, 4, 5, 8, 10].find((factor) => factor * size >= Math.abs(value) * 0.999_999)!;
    return Math.sign(value) * factor * size;
}
