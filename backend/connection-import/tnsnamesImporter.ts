import { readAddress } from "../connections/readAddress.ts";
import { addFound, type ConnectionImporter, type ImportedConnections } from "./importerContract.ts";

/** In characters. A net service with hundreds of addresses has some ten thousand. */
const longestEntry = 100_000;

/** What of a description goes into a connection, or says nothing that matters. */
const knownParts: ReadonlySet<string> = new Set(["HOST", "PORT", "PROTOCOL", "SERVICE_NAME", "SID", "SERVER"]);

/** An entry begins at the very start of a line; what belongs to it stands further in, or begins with a bracket. */
function cutEntries(text: string): { line: number; content: string }[] {
    const entries: { line: number; lines: string[] }[] = [];
    for (const [at, content] of text.split("\n").entries()) {
        const written = content.replace(/#.*$/, "");
        if (/^[^\s()]/.test(written) || (entries.length === 0 && written.trim() !== "")) {
            entries.push({ line: at + 1, lines: [written] });
        } else {
            entries.at(-1)?.lines.push(written);
        }
    }
    return entries.map(({ line, lines }) => ({ line, content: lines.join(" ").replaceAll(/\s+/g, " ").trim() }));
}

const isClosed = (description: string): boolean => description.split("(").length === description.split(")").length;

/** Oracle's net service names: "NAME = (DESCRIPTION = ...)", over several lines. */
export const importTnsnames: ConnectionImporter = (text) => {
    const imported: ImportedConnections = { found: [], leftOut: [] };
    for (const { line, content } of cutEntries(text)) {
        const equals = content.indexOf("=");
        const [name = "", ...others] = content
            .slice(0, Math.max(equals, 0))
            .split(",")
            .map((one) => one.trim());
        const written = content.slice(equals + 1).trim();
        const leaveOut = (what: string, why: string): void => void imported.leftOut.push({ line, what, why });
        const fault =
            name === ""
                ? "It doesn't assign a server to any name."
                : /^ifile$/i.test(name)
                  ? "Import the file that it names by itself."
                  : content.length > longestEntry
                    ? `It has ${content.length} characters, and can have ${longestEntry}.`
                    : isClosed(written)
                      ? undefined
                      : "Its brackets don't close.";
        if (fault) {
            leaveOut(name.slice(0, 100) || "This line", fault);
            continue;
        }
        const description = /^\((?!\s*DESCRIPTION)/i.test(written) ? `(DESCRIPTION=${written})` : written;
        const address = readAddress(description, "oracle");
        if (!address?.connection.host) {
            leaveOut(name, "It names no host: it is reached in another way than over the network.");
            continue;
        }
        addFound(imported, address, line, name);
        if (others.length > 0) {
            leaveOut(others.join(", "), `Other names of ${name}.`);
        }
        const parts = [...description.matchAll(/\( ?(\w+) ?= ?(?=[^() ])/g)].map(([, part]) => part!.toUpperCase());
        const unknown = new Set(parts.filter((part) => !knownParts.has(part)));
        if (unknown.size > 0) {
            leaveOut(`${[...unknown].join(", ")} of ${name}`, "Pelquin's connections have no such setting.");
        }
    }
    return imported;
};
