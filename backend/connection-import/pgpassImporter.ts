/*
 * Splits each line with one regular expression, removes the escapes and passes the fields on as
 * settings. A line becomes either one connection or one entry in `leftOut`, which names only the
 * line number and the reason, never the text, since that may contain a password.
 */
import { readSettings } from "../connections/readAddress.ts";
import { addFound, type ConnectionImporter, type ImportedConnections } from "./importerContract.ts";

/** A backslash escapes the next character, which may be a colon. */
const field = String.raw`((?:\\.|[^\\:])*)`;
/**
 * Four fields, then the rest of the line as the password, so `x:y` needs no escape there.
 */
const entry = new RegExp(`^${Array.from({ length: 4 }, () => field).join(":")}:(.*)$`);

/**
 * In one pass, so that `a\:b\\c` becomes `a:b\c`.
 */
const plainText = (text = ""): string => text.replace(/\\(.)/g, "$1");
/** A star matches any value. */
const given = (text: string): string => (text === "*" ? "" : plainText(text));

/** Reads PostgreSQL's password file, with "host:port:database:user:password" in each line. */
export const importPgpass: ConnectionImporter = (text) => {
    const imported: ImportedConnections = { found: [], leftOut: [] };
    for (const [at, content] of text.split("\n").entries()) {
        const line = at + 1;
        if (content.trim() === "" || content.startsWith("#")) {
            continue;
        }
        const [, host, port, database, user, password] = entry.exec(content) ?? [];
        // If the line doesn't match, every part is undefined. If it does, none is, which the
        // assertions below rely on.
        if (host === undefined) {
            imported.leftOut.push({ line, what: "This line", why: "It isn't host:port:database:user:password." });
        } else if (given(host) === "") {
            imported.leftOut.push({ line, what: "A password for every server", why: "It doesn't contain a server to connect to." });
        } else {
            // The password doesn't go through `given`, because a star there is an actual password.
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
