import { readAddress } from "../connections/readAddress.ts";
import { addFound, type ConnectionImporter, type ImportedConnections } from "./importerContract.ts";

/** In characters. */
const longestAddress = 10_000;

/** Files of environment variables contain a name for each address. */
const variable = /^(?:export\s+)?([A-Za-z_]\w*)=(?=["']?(?:[a-z][a-z\d+]*:\/\/|jdbc:))/;

/** Reads connection strings and addresses of any format, one per line. */
export const importAddresses: ConnectionImporter = (text) => {
    const imported: ImportedConnections = { found: [], leftOut: [] };
    for (const [at, content] of text.split("\n").entries()) {
        const line = at + 1;
        const written = content.trim();
        if (written === "" || /^(#|--|\/\/)/.test(written)) {
            continue;
        }
        const [, name] = variable.exec(written) ?? [];
        const address = written.length > longestAddress ? undefined : readAddress(written.replace(variable, ""), "pgsql");
        if (address) {
            addFound(imported, address, line, name);
        } else {
            imported.leftOut.push({ line, what: name ?? "This line", why: "Pelquin doesn't recognise it as a connection string." });
        }
    }
    return imported;
};
