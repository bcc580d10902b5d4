/*
 * Turns each named section with at least one supported setting into a connection of the same name.
 * Unsupported settings are listed in `leftOut` even if the rest of their section is imported.
 */
import { readSettings } from "../connections/readAddress.ts";
import { addFound, type ConnectionImporter, type ImportedConnections } from "./importerContract.ts";
import { partSettings, readSections } from "./shared/sections.ts";

/** Reads PostgreSQL's connection service file, which has a section for each service. */
export const importPgService: ConnectionImporter = (text) => {
    const imported: ImportedConnections = { found: [], leftOut: [] };
    // Values are taken as written: in `password=a=b#c`, the "#" doesn't start a comment.
    for (const section of readSections(text, /^#/, (written) => written)) {
        const { known, unknown } = partSettings(section);
        imported.leftOut.push(...unknown);
        if (section.name !== "" && known.length > 0) {
            addFound(imported, readSettings("pgsql", known), section.line, section.name);
        } else if (section.name !== "") {
            // Also applies if all settings of the section are unsupported, in addition to their
            // own entries.
            imported.leftOut.push({ line: section.line, what: section.name, why: "It doesn't contain a server." });
        }
    }
    return imported;
};
