/** Returns how many characters two texts have in common at the start, and how many of the remaining ones at the end. */
export function commonEnds(one: string, other: string): { first: number; last: number } {
    const shorter = Math.min(one.length, other.length);
    let first = 0;
    while (first < shorter && one.charCodeAt(first) === other.charCodeAt(first)) {
        first++;
    }
    let last = 0;
    while (last < shorter - first && one.charCodeAt(one.length - 1 - last) === other.charCodeAt(other.length - 1 - last)) {
        last++;
    }
    return { first, last };
}
