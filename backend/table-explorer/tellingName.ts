const tellingNames = [/^(?:full_?|display_?)?name$/i, /name$|title$|label$/i, /e?mail$|(?<!post|postal|zip)_?code$|description$/i];

/** Chooses the name of the text column that best describes a row. */
export const tellingName = (names: readonly string[]): string | undefined =>
    tellingNames.map((pattern) => names.find((name) => pattern.test(name))).find((name) => name !== undefined);
