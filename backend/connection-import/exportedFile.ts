/*
 * Turns saved connections into a JSON text and reads such a text back for an import. The text has
 * one of two forms: a plain list of connections, or a sealed text that also contains their secrets
 * and needs the passphrase. Reading checks the version first, then brings both forms into the same
 * shape, and validates each entry on its own, so that a refused entry is listed in `leftOut` while
 * the others are still found.
 */
import type { ImportedConnections } from "./importerContract.ts";
import { exportedKind } from "./shared/fileProbe.ts";
import type { ConnectionSecrets, SavedConnection } from "../connections/savedConnection.ts";
import type { PassphraseNeeded } from "../connection-transfer/requests.ts";
import { seal, unseal, type SealedText } from "../connection-transfer/sealedText.ts";
import { validateExportedConnection, validateSecrets } from "../connection-transfer/validateExportedConnection.ts";

/** Increased when older versions would misread a file. */
const newestVersion = 1;

export interface ExportedConnection {
    connection: SavedConnection;
    secrets: ConnectionSecrets;
}

interface ExportedFile {
    kind: typeof exportedKind;
    version: number;
    connections?: unknown;
    /** Replaces `connections` and also contains their secrets. */
    sealed?: SealedText;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Returns the text of a file for another machine. Without a passphrase, it contains no secrets. */
export async function writeExportedFile(exported: readonly ExportedConnection[], passphrase?: string): Promise<string> {
    // Only an undefined passphrase selects the plain form, which picks `connection` from each
    // entry and so drops the secrets.
    const file: ExportedFile = {
        kind: exportedKind,
        version: newestVersion,
        ...(passphrase === undefined
            ? { connections: exported.map(({ connection }) => connection) }
            : { sealed: await seal(JSON.stringify(exported), passphrase) }),
    };
    return `${JSON.stringify(file, undefined, 4)}\n`;
}

/**
 * Serves both the file and its unsealed content, so damage in either gives the same message.
 */
function parse(text: string): unknown {
    try {
        return JSON.parse(text);
    } catch (error) {
        throw new Error("The file is incomplete, or was edited by hand and can't be read any more. Export it again.", { cause: error });
    }
}

export async function readExportedFile(text: string, passphrase?: string): Promise<ImportedConnections | PassphraseNeeded> {
    const { version, connections, sealed } = parse(text) as ExportedFile;
    // Must precede any use of the content, whose layout is only known for this version. A file
    // without a version is refused too.
    if (version !== newestVersion) {
        throw new Error(
            `The file has format version ${String(version)}, and this Pelquin can only read version ${newestVersion}. Import it with a newer Pelquin.`,
        );
    }
    let exported = listOf(connections).map((connection): Record<string, unknown> => ({ connection }));
    if (sealed) {
        const content = passphrase === undefined ? undefined : await unseal(sealed, passphrase);
        if (content === undefined) {
            // Returned rather than thrown, so that the caller can ask for the passphrase and read
            // the same text again.
            return { passphrase: passphrase === undefined ? "missing" : "wrong" };
        }
        // Spreading turns null or a number into an empty object, so the loop below can destructure
        // any entry.
        exported = listOf(parse(content)).map((entry) => ({ ...(entry as object | null) }));
    }
    const imported: ImportedConnections = { found: [], leftOut: [] };
    for (const [at, { connection: record, secrets }] of exported.entries()) {
        const { connection, refused } = validateExportedConnection(record);
        // The name comes from the record before validation, so that a refused connection can still
        // be named. It may therefore have any type or length.
        const { name } = (record ?? {}) as { name?: unknown };
        const whose = typeof name === "string" ? name.slice(0, 100) : `connection ${at + 1}`;
        // If only a field was refused, the connection is kept and the entry reads "port of shop".
        // If the whole connection was refused, the entry is "shop" and the field moves into the
        // reason.
        imported.leftOut.push(
            ...refused.map(({ field, why }) => ({
                what: connection ? `${field} of ${whose}` : whose,
                why: connection ? why : `${field}: ${why}`,
            })),
        );
        if (connection) {
            imported.found.push({ connection, secrets: validateSecrets(connection, secrets) });
        }
    }
    return imported;
}
