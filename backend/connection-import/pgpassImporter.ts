import { readSettings } from "../connections/readAddress.ts";
import { addFound, type ConnectionImporter, type ImportedConnections } from "./importerContract.ts";

/** A backslash keeps the sign behind it from parting fields. */
const field = String.raw`((?:\\.|[^\\:])*)`;
const entry = new RegExp(`^${Array.from({ length: 4 }, () => field).join(":")}:(.*)$`);

const plainText = (text = ""): string => text.replace(/\\(.)/g, "$1");
/** A star stands for whatever is asked for. */
const given = (text: string): string => (text === "*" ? "" : plainText(text));

/** PostgreSQL's passwords: "host:port:database:user:password" in each line. */
export const importPgpass: ConnectionImporter = (text) => {
    const imported: ImportedConnections = { found: [], leftOut: [] };
    for (const [at, content] of text.split("\n").entries()) {
        const line = at + 1;
        if (content.trim() === "" || content.startsWith("#")) {
            continue;
        }
        const [, host, port, database, user, password] = entry.exec(content) ?? [];
        if (host === undefined) {
            imported.leftOut.push({ line, what: "This line", why: "It isn't host:port:database:user:password." });
        } else if (given(host) === "") {
            imported.leftOut.push({ line, what: "A password for every server", why: "It names no server to connect to." });
        } else {
            const settings = readSettings("pgsql", [
                ["host", given(host)],
                ["port", given(port!)],
                ["database", given(database!)],
                ["user", given(user!)],
                ["password", plainText(password)],
            ]);
            addFound(imported, settings, line);
        }
    }
    return imported;
};
