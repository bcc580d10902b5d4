import { wordsIn, type Word } from "../../language/reader/index.ts";

/** A table, a routine or a sequence is named directly after these words. The word before them is included where it matters. */
const beforeTable =
    / (?:FROM|(?:STRAIGHT_)?JOIN|USING|INTO|INSERT|REPLACE|UPDATE|DELETE|TABLE|TRUNCATE|VIEW|CALL|REFERENCES)$|^(?:VALUE FOR|TYPE OF|(?:INSERT|UPDATE|DELETE) ON)$/;

/** After these, commas and brackets lead to more tables. */
const beginsTables = /^(?:FROM|(?:STRAIGHT_)?JOIN|USING|UPDATE|DELETE|TABLE|NEXTVAL|LASTVAL|SETVAL)$/;
const endsTables = /^(?:SELECT|INTO|SET|WHERE|GROUP|ORDER|HAVING|LIMIT|VALUES|;)$/;

/** In these, FROM comes before a value: trim(leading '0' from code). */
const valueFunctions = /^(?:EXTRACT|TRIM|SUBSTR|SUBSTRING)$/;

/** These may come between such a word and the name. */
const between = /^(?:IGNORE|LOW_PRIORITY|HIGH_PRIORITY|DELAYED|QUICK|IF|NOT|EXISTS)$/;

/**
 * Removes the database's name from a text of MySQL. Otherwise, databases with the same structure would have different texts, and the routines
 * of a copy would change the original. In `shop.orders`, `shop` can also be a table or an alias. The place in the statement decides then.
 */
export function withoutDatabase(text: string, database: string): string {
    const own = database.replaceAll("`", "``").toUpperCase();
    if (own === "" || !text.toUpperCase().includes(own)) {
        return text;
    }
    const words = wordsIn(text, "mysql");
    const keyAt = (at: number): string => words[at]?.key ?? "";
    // Some servers ignore the case of names. In some SQL modes, names are in double quotes. Digits before a dot are part of a number.
    const isOwn = ({ content, key, start }: Word): boolean => content === own && !/^\d+$/.test(key) && text.charAt(start) !== "'";
    const isShared = /^(?:OLD|NEW)$/.test(own) || words.some((word, at) => isOwn(word) && keyAt(at + 1) !== ".");
    const hasColumn = (at: number): boolean => keyAt(at - 1) !== "." && keyAt(at + 1) === "." && keyAt(at + 3) === ".";
    /**
     * In archive.orders.id = shop.orders.id, a plain orders.id could mean the archive's. Its full name is kept, so that the server refuses it
     * in a copy.
     */
    const twins = new Set(words.flatMap((word, at) => (hasColumn(at) && !isOwn(word) ? words[at + 2]!.content : [])));
    /** For each level of nested brackets, the last word that decides what its commas separate. */
    const lists: string[] = [];
    let before = "";
    let last = "";
    let result = "";
    let copied = 0;
    for (const [at, word] of words.entries()) {
        const { key, depth, start } = word;
        const list = lists[depth] ?? "";
        const isPart = keyAt(at - 1) === ".";
        const isListed = beginsTables.test(list) && (/^[,(]$/.test(last) || (list === "TABLE" && /^(?:LIKE|TO)$/.test(last)));
        const isKept = hasColumn(at) && twins.has(words[at + 2]!.content);
        if (isOwn(word) && keyAt(at + 1) === "." && !isPart && !isKept) {
            // A column is behind another dot, and arguments are behind a function.
            if (!isShared || /^[.(]$/.test(keyAt(at + 3)) || isListed || beforeTable.test(`${before} ${last}`)) {
                result += text.slice(copied, start);
                copied = words[at + 2]?.start ?? start;
            }
        }
        if (key === "(") {
            lists[depth + 1] = isListed ? "FROM" : last;
        }
        if (isPart || !between.test(key)) {
            // Columns are also behind ON DUPLICATE KEY UPDATE.
            const isOfValue = isPart || (key === "FROM" && valueFunctions.test(list)) || (key === "UPDATE" && last === "KEY");
            if (!isPart && (beginsTables.test(key) || endsTables.test(key))) {
                lists[depth] = isOfValue ? "SET" : key;
            }
            before = last;
            last = isOfValue ? "" : key;
        }
    }
    return result + text.slice(copied);
}
