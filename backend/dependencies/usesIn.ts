import type { EngineId } from "../../language/engines.ts";
import { wordsIn, type Word } from "../../language/reader/index.ts";
import { quotedName } from "../../language/sqlNames.ts";
import { decodeEscapedText } from "../readOnlySql.ts";

export type UseKind = "Reads" | "Changes" | "Calls" | "Uses";

/** An object that is named in a text. The parts of its name are as written there, without quotes. */
export interface Use {
    path: string[];
    does: UseKind;
}

const behind: Record<string, UseKind> = {
    FROM: "Reads",
    JOIN: "Reads",
    APPLY: "Reads",
    STRAIGHT_JOIN: "Reads",
    USING: "Reads",
    REFERENCES: "Reads",
    INTO: "Changes",
    INSERT: "Changes",
    UPDATE: "Changes",
    MERGE: "Changes",
    DELETE: "Changes",
    TABLE: "Changes",
    EXEC: "Calls",
    EXECUTE: "Calls",
    CALL: "Calls",
    PERFORM: "Calls",
};
/** Keywords that may come between one of those and the name. */
const passedOver = new Set(["ONLY", "LATERAL", "IGNORE", "LOW_PRIORITY", "IF", "EXISTS"]);
/** These follow the events of a trigger, as in AFTER INSERT OR UPDATE ON, or come before the tables, as in INSERT ALL. */
const noTable = new Set(["ON", "OR", "OF", "AS", "NOT", "ALL"]);
/** SQL Server accepts these in brackets after a table: `FROM Orders (NOLOCK)`. */
const tableHint = /^(?:NOLOCK|READUNCOMMITTED|READPAST|UPDLOCK|HOLDLOCK|ROWLOCK|TABLOCKX?|XLOCK|INDEX)$/;
/** After these, a comma no longer separates sources. */
const endsSources = new Set(["WHERE", "SET", "GROUP", "ORDER", "HAVING", "VALUES", "SELECT", "LIMIT", "ON", "UNION"]);

const isName = ({ kind, key }: Word): boolean => kind === "name" || (kind === "word" && !/^[\d@:]/.test(key));

/** Names in PostgreSQL may contain escapes: U&"d\0061ta", or with another escape character U&"d!0061ta" UESCAPE '!'. */
const withoutEscapes = (text: string): string =>
    text.replaceAll(/\bU&"((?:[^"]|"")+)"(?:\s+UESCAPE\s+'(.)')?/gi, (_, name: string, escape = "\\") =>
        quotedName("pgsql", decodeEscapedText(name.replaceAll('""', '"'), String(escape))),
    );

/**
 * Returns the names that a view or routine reads, changes and calls. The caller must check which of them are objects of the database. SQL
 * that is built at run time can't be analysed.
 */
export function usesIn(given: string, engine: EngineId): Use[] {
    const text = engine === "pgsql" ? withoutEscapes(given) : given;
    const words = wordsIn(text, engine);
    const uses: Use[] = [];
    const written = ({ kind, start, end }: Word): string => {
        const quote = text.charAt(end - 1);
        return kind === "name" ? text.slice(start + 1, end - 1).replaceAll(quote + quote, quote) : text.slice(start, end);
    };
    /** For each level of nested brackets, whether a comma leads to another source. */
    const inSources: boolean[] = [];
    /** The latest table that is changed, unless its name can't be an alias. */
    let mayBeAlias: Use | undefined;
    let before = "";
    for (let at = 0; at < words.length; at++) {
        const word = words[at]!;
        if (words[at - 1]?.key === "(" && /^(?:NEXTVAL|CURRVAL|LASTVAL|SETVAL)$/.test(words[at - 2]?.key ?? "")) {
            const end = words.findIndex(({ key }, place) => place > at && /^[,):]$/.test(key));
            const name = text.slice(word.start, end < 0 ? word.end : words[end]!.start);
            uses.push({ path: name.replaceAll(/['"`\s]/g, "").split("."), does: "Uses" });
        } else if (word.kind === "string" && engine === "pgsql") {
            // PostgreSQL stores a routine's body as a string.
            const [, , dollars, quoted] = /^(?:(\$\w*\$)([^]*)\1|'([^]*)')$/.exec(written(word)) ?? [];
            const body = dollars ?? (words[at - 1]?.key === "AS" ? quoted?.replaceAll("''", "'") : undefined);
            uses.push(...usesIn(body ?? "", engine));
        }
        if (!isName(word)) {
            // `EXEC @result = Name`
            before = behind[before] === "Calls" && /^[@=]/.test(word.key) ? before : word.key;
            continue;
        }
        const beforeThat = words[at - 2]?.key;
        const path = [written(word)];
        while (words[at + 1]?.key === ".") {
            // SQL Server's `Shop..Orders` means the usual schema.
            const isShort = words[at + 2]?.key === ".";
            const name = words[at + (isShort ? 3 : 2)];
            if (!name || !isName(name)) {
                break;
            }
            path.push(...(isShort ? [""] : []), written(name));
            at += isShort ? 3 : 2;
        }
        const next = words[at + 1]?.key;
        const isBare = path.length === 1 && word.kind === "word";
        if (isBare && (passedOver.has(word.key) || (word.key === "FROM" && before === "DELETE"))) {
            continue;
        }
        if (isBare && word.key === "TOP" && next === "(") {
            const end = words.findIndex(
                ({ key, kind, depth }, place) => place > at && kind === "sign" && key === ")" && depth === word.depth,
            );
            // A string that a routine builds may open a bracket without closing it.
            at = end < 0 ? words.length : end;
            continue;
        }
        const isSource = (before === "," && inSources[word.depth]) || (before === "FOR" && words[1]!.key === "SYNONYM");
        const leads: UseKind | undefined = isSource ? "Reads" : behind[before];
        if (leads && !(isBare && (behind[word.key] || noTable.has(word.key)))) {
            // A source with arguments is a function.
            const isCalled = next === "(" && leads === "Reads" && !tableHint.test(words[at + 2]?.key ?? "");
            const use: Use = { path, does: isCalled ? "Calls" : leads };
            uses.push(use);
            const alias = words[next === "AS" ? at + 2 : at + 1];
            if (leads === "Changes") {
                mayBeAlias = /^(?:UPDATE|DELETE)$/.test(before) && path.length === 1 ? use : undefined;
            } else if (mayBeAlias && alias && mayBeAlias.path[0]!.toUpperCase() === written(alias).toUpperCase()) {
                // `UPDATE o SET Total = 0 FROM dbo.Orders AS o`
                mayBeAlias.path = path;
                mayBeAlias = undefined;
            }
        } else if (next === "(") {
            uses.push({ path, does: "Calls" });
        } else if (before === "FOR" && beforeThat === "VALUE") {
            uses.push({ path, does: "Uses" });
        } else if (path.length > 1 && /^(?:NEXTVAL|CURRVAL)$/i.test(path.at(-1)!)) {
            uses.push({ path: path.slice(0, -1), does: "Uses" });
        }
        if (isBare) {
            inSources[word.depth] = word.key === "FROM" || (inSources[word.depth] === true && !endsSources.has(word.key));
        }
        before = isBare ? word.key : "";
    }
    return uses;
}
