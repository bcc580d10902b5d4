/*
 * Checks wanted changes by their names and values alone, without reading a file. Each kind of
 * property has its own rules, and the first problem found is returned as a text for the user, in
 * the order headers, metadata, tags.
 */
import type { FileHeader } from "./propertiesPort.ts";

/** Changes by name: a text sets the value, and null removes it. All others stay as they are. */
export interface PropertyChanges {
    headers?: Partial<Record<FileHeader, string | null>>;
    metadata?: Record<string, string | null>;
    tags?: Record<string, string | null>;
}

/**
 * Allows the characters from space to tilde, so tabs and line breaks are refused as well. An empty
 * text passes.
 */
const isPlainText = (text: string): boolean => /^[\x20-\x7e]*$/.test(text);

function headerProblem(value: string): string | undefined {
    return isPlainText(value) ? undefined : "Headers can only contain plain letters, digits and symbols, without accents.";
}

function metadataProblem(name: string, value: string): string | undefined {
    if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) {
        return `“${name}” isn't a valid name for metadata: use only plain letters, digits and _, and don't start with a digit.`;
    }
    if (value === "") {
        return `${name} needs a value.`;
    }
    // Spaces within the value are fine: "a b" passes and " a" doesn't.
    if (value !== value.trim()) {
        return `The value of ${name} can't begin or end with spaces.`;
    }
    return isPlainText(value) ? undefined : `${name} can only contain plain letters, digits and symbols, without accents.`;
}

const fitsTag = (text: string): boolean => /^[A-Za-z0-9 +\-./:=_]*$/.test(text);

function tagProblem(name: string, value: string): string | undefined {
    // A name of 128 characters passes and one of 129 doesn't. The value may be empty, unlike that
    // of metadata.
    if (name === "" || name.length > 128 || value.length > 256) {
        return "A tag's name must have 1 to 128 characters, and its value at most 256.";
    }
    return fitsTag(name) && fitsTag(value)
        ? undefined
        : `Tags can only contain plain letters, digits, spaces and + - . / : = _. Change ${name}.`;
}

/**
 * The limit applies to a file's tags after the change, so it can't be checked here, where the
 * existing tags aren't known.
 */
export const mostTags = 10;

/** Returns why the service would refuse these changes for any file. */
export function changesProblem({ headers = {}, metadata = {}, tags = {} }: PropertyChanges): string | undefined {
    // Removals skip the rules for metadata and tags, so an entry with an unsuitable name can still
    // be removed. A removed header is checked as an empty text, which passes.
    const problems = [
        ...Object.values(headers).map((value) => headerProblem(value ?? "")),
        ...Object.entries(metadata).map(([name, value]) => (value === null ? undefined : metadataProblem(name, value))),
        ...Object.entries(tags).map(([name, value]) => (value === null ? undefined : tagProblem(name, value))),
    ];
    return problems.find((problem) => problem !== undefined);
}
