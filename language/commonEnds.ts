/** Shorter stretches are compared letter by letter. */
const shortest = 32;

/** Returns how many characters two texts have in common at the start, and how many of the remaining ones at the end. */
export function commonEnds(one: string, other: string): { first: number; last: number } {
    const shorter = Math.min(one.length, other.length);
    // Comparing whole stretches is many times faster than comparing letters.
    let first = 0;
    for (let end = shorter; end - first > shortest;) {
        const middle = (first + end) >> 1;
        if (one.slice(first, middle) === other.slice(first, middle)) {
            first = middle;
        } else {
            end = middle;
        }
    }
    while (first < shorter && one.charCodeAt(first) === other.charCodeAt(first)) {
        first++;
    }
    const rest = shorter - first;
    let last = 0;
    for (let end = rest; end - last > shortest;) {
        const middle = (last + end) >> 1;
        if (one.slice(one.length - middle, one.length - last) === other.slice(other.length - middle, other.length - last)) {
            last = middle;
        } else {
            end = middle;
        }
    }
    while (last < rest && one.charCodeAt(one.length - 1 - last) === other.charCodeAt(other.length - 1 - last)) {
        last++;
    }
    return { first, last };
}
