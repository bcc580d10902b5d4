/** The permissions of stored access policies for containers, in the order that the service requires. */
export const permissionLetters: readonly (readonly [letter: string, word: string])[] = [
    ["r", "read"],
    ["a", "append"],
    ["c", "add new files"],
    ["w", "write"],
    ["d", "delete"],
    ["x", "delete versions"],
    ["l", "list"],
    ["t", "tags"],
    ["m", "move"],
    ["e", "execute"],
    ["i", "make it immutable"],
    ["y", "delete permanently"],
    ["f", "find by tags"],
];

const placeOf = (letter: string): number => permissionLetters.findIndex(([one]) => one === letter);

/** "Read, list". An unknown letter is shown as it is. */
export function permissionWords(permissions: string): string {
    const words = Array.from(permissions, (letter) => permissionLetters[placeOf(letter)]?.[1] ?? letter).join(", ");
    return words.charAt(0).toUpperCase() + words.slice(1);
}

/** Adds or removes a letter without changing the order of the others. */
export function withPermission(permissions: string, letter: string, isAllowed: boolean): string {
    const others = permissions.replace(letter, "");
    if (!isAllowed) {
        return others;
    }
    const next = Array.from(others).findIndex((other) => placeOf(other) > placeOf(letter));
    return next === -1 ? others + letter : others.slice(0, next) + letter + others.slice(next);
}
