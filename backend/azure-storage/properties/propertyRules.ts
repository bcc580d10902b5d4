/** What the service refuses, told before anything is sent: one sentence, or nothing. */

const isPlainText = (text: string): boolean => /^[\x20-\x7e]*$/.test(text);

export function headerProblem(value: string): string | undefined {
    return isPlainText(value) ? undefined : "Headers hold only plain letters, digits and signs, no accents and no line breaks.";
}

export function metadataProblem(name: string, value: string): string | undefined {
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) {
        return `“${name}” can't name metadata: use plain letters, digits and underscores, with no digit at the beginning.`;
    }
    if (value !== value.trim() || value === "") {
        return `The value of ${name} has to be a text without blanks at its ends.`;
    }
    return isPlainText(value) ? undefined : `The value of ${name} can hold only plain letters, digits and signs, no accents.`;
}

const fitsTag = (text: string): boolean => /^[A-Za-z0-9 +\-./:=_]*$/.test(text);

export function tagProblem(name: string, value: string): string | undefined {
    if (name === "" || name.length > 128 || value.length > 256) {
        return "A tag's name has 1 to 128 characters, and its value up to 256.";
    }
    return fitsTag(name) && fitsTag(value) ? undefined : `Tags hold only plain letters, digits, blanks and + - . / : = _, unlike ${name}.`;
}

export const mostTags = 10;
