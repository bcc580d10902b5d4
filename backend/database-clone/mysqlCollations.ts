import type { AskRows } from "../catalogQuery.ts";

/** The default collations of MySQL and MariaDB. Neither has those of the other. */
const newest = /\butf8mb4_(?:0900|uca1400(?:_nopad)?)_(?:(a[is])_(c[is])|bin)\b/g;

/** The name of the most similar collation on the new server. */
function likeIt(found: ReadonlySet<string>, accents = "", letters = ""): string | undefined {
    const names = accents
        ? [
              `utf8mb4_uca1400_nopad_${accents}_${letters}`,
              `utf8mb4_0900_${letters === "cs" ? "as" : accents}_${letters}`,
              letters === "cs" ? "utf8mb4_bin" : "utf8mb4_unicode_520_ci",
          ]
        : ["utf8mb4_nopad_bin", "utf8mb4_bin"];
    return names.find((name) => found.has(name));
}

export interface ServerCollations {
    /** Replaces the collations that the server doesn't have in a statement. */
    withOwn: (text: string) => string;
    /** What was replaced so far, as sentences. */
    notes: ReadonlySet<string>;
}

export async function collationsOf(ask: AskRows): Promise<ServerCollations> {
    // MariaDB lists some of its collations without their character set.
    const rows = await ask({ text: "show collation where collation like 'utf8mb4%' or collation like 'uca1400%'" });
    const found = new Set(rows.map(([name]) => String(name).replace(/^uca/, "utf8mb4_uca")));
    const notes = new Set<string>();
    const withOwn = (text: string): string =>
        text.replaceAll(newest, (name, accents?: string, letters?: string) => {
            const own = found.has(name) ? name : (likeIt(found, accents, letters) ?? name);
            if (own !== name) {
                notes.add(`The new server doesn't have the collation ${name}, so texts are sorted by ${own}.`);
            }
            return own;
        });
    return { withOwn, notes };
}
