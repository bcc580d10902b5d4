const tellingNames = [/^(?:full_?|display_?)?name$/i, /name$|title$|label$/i, /e?mail$|(?<!post|postal|zip)_?code$|description$/i];

/** Of the names of text columns the one by which people know a row. */
export const tellingName = (names: readonly string[]): string | undefined =>
    tellingNames.map((pattern) => names.find((name) => pattern.test(name))).find((name) => name !== undefined);
