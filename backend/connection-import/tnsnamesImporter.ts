/*
 * Turns the text of a tnsnames.ora file into connections. The text is first cut into entries,
 * keeping the line on which each begins. Every entry then passes a row of checks, gets an outer
 * DESCRIPTION if it has none, and goes to readAddress. Whatever can't be used lands in leftOut
 * with its line and a reason, so one bad entry doesn't stop the others, and an entry that is
 * imported can still have names or settings listed there.
 */
import { readAddress } from "../connections/readAddress.ts";
import { addFound, type ConnectionImporter, type ImportedConnections } from "./importerContract.ts";

/** In characters. An entry with hundreds of addresses has some ten thousand. */
const longestEntry = 100_000;

/** Parts of a description that a connection has a setting for, or that don't matter. */
const knownParts: ReadonlySet<string> = new Set(["HOST", "PORT", "PROTOCOL", "SERVICE_NAME", "SID", "SERVER"]);

/** Splits the text into entries. An entry starts at the beginning of a line; its other lines are indented or start with a bracket. */
function cutEntries(text: string): { line: number; content: string }[] {
    const entries: { line: number; lines: string[] }[] = [];
    for (const [at, content] of text.split("\n").entries()) {
        const written = content.replace(/#.*$/, "");
        // Indented text before the first entry also starts one, so that it is reported later
        // instead of vanishing.
        if (/^[^\s()]/.test(written) || (entries.length === 0 && written.trim() !== "")) {
            entries.push({ line: at + 1, lines: [written] });
        } else {
            entries.at(-1)?.lines.push(written);
        }
    }
    // Runs of white space become one space, which the patterns below rely on when they allow for a
    // single optional space.
    return entries.map(({ line, lines }) => ({ line, content: lines.join(" ").replaceAll(/\s+/g, " ").trim() }));
}

/**
 * Compares only the numbers of brackets: "(A=(B=1)" gives 3 pieces at "(" but 2 at ")", so it
 * isn't closed.
 */
const isClosed = (description: string): boolean => description.split("(").length === description.split(")").length;

/** Reads Oracle's net service names: "NAME = (DESCRIPTION = ...)", over several lines. */
export const importTnsnames: ConnectionImporter = (text) => {
    const imported: ImportedConnections = { found: [], leftOut: [] };
    for (const { line, content } of cutEntries(text)) {
        // Without "=" this is -1. The slice below is then empty, and the entry is left out as
        // nameless.
        const equals = content.indexOf("=");
        const [name = "", ...others] = content
            .slice(0, Math.max(equals, 0))
            .split(",")
            .map((one) => one.trim());
        const written = content.slice(equals + 1).trim();
        const leaveOut = (what: string, why: string): void => void imported.leftOut.push({ line, what, why });
        const fault =
            name === ""
                ? "It has no name."
                : /^ifile$/i.test(name)
                  ? "Import the included file separately."
                  : content.length > longestEntry
                    ? `It has ${content.length} characters; the limit is ${longestEntry}.`
                    : isClosed(written)
                      ? undefined
                      : "A closing bracket is missing.";
        if (fault) {
            leaveOut(name.slice(0, 100) || "This line", fault);
            continue;
        }
        // "(ADDRESS=(HOST=h))" becomes "(DESCRIPTION=(ADDRESS=(HOST=h)))".
        const description = /^\((?!\s*DESCRIPTION)/i.test(written) ? `(DESCRIPTION=${written})` : written;
        const address = readAddress(description, "oracle");
        if (!address?.connection.host) {
            leaveOut(name, "It has no host, so it isn't reached over the network.");
            continue;
        }
        addFound(imported, address, line, name);
        if (others.length > 0) {
            leaveOut(others.join(", "), `Other names of ${name}.`);
        }
        // Only parts with a plain value count: "(ADDRESS=(HOST=h)(RETRY=3))" gives HOST and RETRY,
        // since a bracket follows "ADDRESS=".
        const parts = [...description.matchAll(/\( ?(\w+) ?= ?(?=[^() ])/g)].map(([, part]) => part!.toUpperCase());
        const unknown = new Set(parts.filter((part) => !knownParts.has(part)));
        if (unknown.size > 0) {
            leaveOut(`${[...unknown].join(", ")} of ${name}`, "Pelquin doesn't have this setting.");
        }
    }
    return imported;
};
