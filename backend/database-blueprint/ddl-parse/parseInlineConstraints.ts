/*
 * Takes the foreign keys out of a CREATE TABLE statement, so that they can be added later. The
 * statement is split into definitions; whole foreign key clauses are moved, and REFERENCES clauses
 * within columns are rewritten as such clauses. Positions come from tokens but the text is cut
 * from the original, so what remains keeps its spelling.
 */
import { tableText, tokensOf, type Token } from "../../metaInfo/sqliteText.ts";
import type { ParsedTable } from "./parseInlineConstraints.types.ts";

const wordAt = (tokens: readonly Token[], at: number): string => tokens[at]?.text.toLowerCase() ?? "";

/** The position after the closing parenthesis that belongs to the one at `at`. */
function behindParentheses(tokens: readonly Token[], at: number): number {
    let depth = 0;
    for (let next = at; next < tokens.length; next++) {
        depth += Number(tokens[next]!.text === "(") - Number(tokens[next]!.text === ")");
        if (depth === 0) {
            return next + 1;
        }
    }
    // Without a matching parenthesis, everything up to the end counts as inside.
    return tokens.length;
}

/** The end of the REFERENCES clause that begins at `at`. */
function endOfReference(tokens: readonly Token[], at: number): number {
    // Skips REFERENCES and the first part of the table's name; each further part adds a dot and a
    // name.
    let next = at + 2;
    while (wordAt(tokens, next) === ".") {
        next += 2;
    }
    if (wordAt(tokens, next) === "(") {
        next = behindParentheses(tokens, next);
    }
    for (;;) {
        const word = wordAt(tokens, next);
        if (word === "match" || word === "initially") {
            next += 2;
        } else if (word === "on") {
            const action = wordAt(tokens, next + 2);
            // "ON DELETE SET NULL" and "ON DELETE NO ACTION" have four words, "ON DELETE CASCADE"
            // has three. A list of columns may follow.
            next += action === "set" || action === "no" ? 4 : 3;
            next = wordAt(tokens, next) === "(" ? behindParentheses(tokens, next) : next;
        } else if (word === "deferrable") {
            next += 1;
        } else if (word === "not" && wordAt(tokens, next + 1) === "deferrable") {
            // NOT belongs to the reference only before DEFERRABLE. In "REFERENCES b NOT NULL" the
            // clause ends before NOT, so the column keeps its NOT NULL.
            next += 2;
        } else {
            return next;
        }
    }
}

/** Removes the references from a column's definition. */
function withoutReferences(definition: string): { column: string; foreignKeys: string[] } {
    const tokens = tokensOf(definition);
    const foreignKeys: string[] = [];
    let column = "";
    let kept = 0;
    // Starts behind the column's name, which may itself be a quoted "references".
    for (let at = 1; at < tokens.length; at++) {
        if (wordAt(tokens, at) === "(") {
            // Skips expressions in parentheses, such as those of CHECK or DEFAULT. The loop adds
            // the 1 that is subtracted here.
            at = behindParentheses(tokens, at) - 1;
        } else if (wordAt(tokens, at) === "references") {
            const end = endOfReference(tokens, at);
            const isNamed = wordAt(tokens, at - 2) === "constraint";
            const from = tokens[isNamed ? at - 2 : at]!.from;
            const name = isNamed ? `${definition.slice(from, tokens[at]!.from).trim()} ` : "";
            // "a int CONSTRAINT f REFERENCES b (c) NOT NULL" gives "CONSTRAINT f FOREIGN KEY (a)
            // REFERENCES b (c)" and leaves "a int NOT NULL".
            foreignKeys.push(`${name}FOREIGN KEY (${tokens[0]!.text}) ${definition.slice(tokens[at]!.from, tokens[end - 1]!.to)}`);
            column += definition.slice(kept, from).trimEnd();
            kept = tokens[end - 1]!.to;
            at = end - 1;
        }
    }
    return { column: column + definition.slice(kept), foreignKeys };
}

const isForeignKey = (definition: string): boolean => {
    const tokens = tokensOf(definition);
    // A constraint's name takes two words, CONSTRAINT and the name, before FOREIGN.
    return wordAt(tokens, wordAt(tokens, 0) === "constraint" ? 2 : 0) === "foreign";
};

const isConstraint = /^(?:constraint|primary|unique|check|exclude|like|key|index|fulltext|spatial|period)\b/i;

/**
 * Removes all foreign keys from a CREATE TABLE statement. `readsColumns` is false if the server ignores those that are defined with
 * columns.
 */
export function parseInlineConstraints(statement: string, readsColumns: boolean): ParsedTable {
    const { head, definitions, tail } = tableText(statement);
    const foreignKeys: string[] = [];
    const kept = definitions.flatMap((definition) => {
        if (isForeignKey(definition)) {
            foreignKeys.push(definition);
            return [];
        }
        // If the server ignores references in columns, they stay where they are: moving them would
        // create foreign keys that the database never had.
        if (!readsColumns || isConstraint.test(definition)) {
            return definition;
        }
        const { column, foreignKeys: own } = withoutReferences(definition);
        foreignKeys.push(...own);
        return column;
    });
    const path = /\btable\s+(?:if\s+not\s+exists\s+)?(.*?)\s*\($/is.exec(head)?.[1] ?? "";
    // Without a path, no later statement could name the table, so the foreign keys stay in the
    // unchanged statement and none are returned.
    const isSame = foreignKeys.length === 0 || path === "";
    return { create: isSame ? statement : `${head}\n    ${kept.join(",\n    ")}\n${tail}`, foreignKeys: isSame ? [] : foreignKeys, path };
}
