/*
 * Leads from a file or a pasted text to the connections in it. Both ways first determine the
 * format and then share `read`, which handles databases and exported files itself and leaves the
 * other formats to their importers.
 */
import { readExportedFile } from "./exportedFile.ts";
import type { PassphraseNeeded } from "../connection-transfer/requests.ts";
import type { ImportedConnections, ImportFormat } from "./importerContract.ts";
import { importers } from "./importers.ts";
import { formatOfText, probeFile, type Probed } from "./shared/fileProbe.ts";

export type ReadConnections = PassphraseNeeded | (ImportedConnections & { format: ImportFormat });

async function read(probed: Probed, path: string, passphrase?: string): Promise<ReadConnections> {
    const { format } = probed;
    if (format === "database") {
        // The database itself is the connection, so its path is all that is needed.
        return { format, found: [{ connection: { engine: "sqlite", file: path }, secrets: {} }], leftOut: [] };
    }
    if (format === "exported") {
        const imported = await readExportedFile(probed.text, passphrase);
        return "passphrase" in imported ? imported : { format, ...imported };
    }
    const imported = importers[format](probed.text);
    // Addresses are the fallback for unrecognised text, so finding none means that the text is
    // something else.
    if (format === "addresses" && imported.found.length === 0) {
        throw new Error(`No connections were found in ${path}.`);
    }
    // Importers may add entries out of order, for example MySQL's after all groups are read.
    // Entries without a line come first.
    return { format, found: imported.found, leftOut: imported.leftOut.toSorted((one, other) => (one.line ?? 0) - (other.line ?? 0)) };
}

export const readConnectionFile = async (path: string, passphrase?: string): Promise<ReadConnections> =>
    read(await probeFile(path), path, passphrase);

/** `name` is how error messages refer to the text. */
export const readConnectionText = (name: string, text: string): Promise<ReadConnections> => {
    // The importers split at "\n" only. For files, `probeFile` does the same replacement.
    const content = text.replaceAll(/\r\n?/g, "\n");
    return read({ format: formatOfText(content), text: content }, name);
};
