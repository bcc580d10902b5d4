// Finds what only the text of a SQLite table shows: comments, and the names of its keys.
import { allTokens, isCode, unquote, type Token } from "../metaInfo/sqliteText.ts";
import type { ForeignKey, Index } from "../metaInfo/schemaModel.ts";
import type { TableDesign } from "./designTypes.ts";

/**
 * One entry between the outer parentheses of the table, either a column or a constraint. `words`
 * has neither white space nor comments.
 */
interface Definition {
    words: Token[];
    comments: string[];
}

export interface TableNotes {
    /** Comments by the name of their column. */
    ofColumns: Map<string, string[]>;
    /** Comments on constraints and on the table itself. */
    others: string[];
    /** The names of keys, by their kind and columns. */
    names: Map<string, string>;
}

/** A comment after a comma, on the same line, belongs to the definition before the comma. */
function definitionsOf(text: string): { definitions: Definition[]; others: string[] } {
    const definitions: Definition[] = [];
    const others: string[] = [];
    let depth = 0;
    let isBehindComma = false;
    for (const token of allTokens(text)) {
        // The comma has already started the next definition, so the one before it is second to
        // last. In `a int, -- note`, the comment goes to `a`.
        const own = definitions.at(isBehindComma ? -2 : -1);
        if (/^(?:--|\/\*)/.test(token.text)) {
            // Expressions keep their comments.
            if (depth < 2) {
                (depth > 0 && own ? own.comments : others).push(token.text);
            }
        } else if (!isCode(token)) {
            // A line break ends the reach of the comma. Comments on the following lines belong to
            // the new definition.
            isBehindComma &&= !token.text.includes("\n");
        } else {
            isBehindComma = token.text === "," && depth === 1;
            // Only the first outer parenthesis opens the list of definitions. Later ones at depth
            // 0 start nothing.
            if (isBehindComma || (token.text === "(" && depth === 0 && definitions.length === 0)) {
                definitions.push({ words: [], comments: [] });
            } else if (depth > 0 && !(token.text === ")" && depth === 1)) {
                // Nested parentheses are kept as words, because `notesOf` finds the columns of a
                // key by them. The parenthesis that closes the list is left out.
                definitions.at(-1)!.words.push(token);
            }
            // Changes only after the token was handled, so the outer parentheses are seen at depth
            // 0 when opening and at depth 1 when closing.
            depth += Number(token.text === "(") - Number(token.text === ")");
        }
    }
    return { definitions, others };
}

const kinds = { primary: "primary key", unique: "unique key", references: "foreign key", foreign: "foreign key" } as const;
type Kind = (typeof kinds)[keyof typeof kinds];

/**
 * SQLite ignores the case of column names, so `Mail` and `mail` must give the same key. The order
 * of the columns matters.
 */
const keyOf = (kind: Kind, columns: readonly string[]): string => JSON.stringify([kind, ...columns.map((column) => column.toLowerCase())]);

export function notesOf(text: string): TableNotes {
    const { definitions, others } = definitionsOf(text);
    const notes: TableNotes = { ofColumns: new Map(), others, names: new Map() };
    for (const { words, comments } of definitions) {
        const word = (at: number): string => words[at]?.text.toLowerCase() ?? "";
        // A quoted name still has its quotes here, so a column called "check" isn't mistaken for a
        // constraint.
        const isConstraint = /^(?:constraint|primary|unique|check|foreign)$/.test(word(0));
        const column = isConstraint || !words[0] ? undefined : unquote(words[0].text);
        if (column === undefined) {
            others.push(...comments);
        } else if (comments.length > 0) {
            notes.ofColumns.set(column, comments);
        }
        let name: string | undefined;
        for (let at = 0; at < words.length; at++) {
            if (word(at) === "constraint") {
                // Steps over the name, so that it isn't examined as a keyword itself.
                name = unquote(words[++at]!.text);
            } else if (name !== undefined && Object.hasOwn(kinds, word(at))) {
                const open = words.findIndex((token, place) => place > at && token.text === "(");
                const close = words.findIndex((token, place) => place > open && token.text === ")");
                // Keeps the first word and each word after a comma, so `(a desc, b)` gives `a` and
                // `b` without the sort order.
                const listed = words.slice(open + 1, close).filter((token, place, all) => place === 0 || all[place - 1]!.text === ",");
                notes.names.set(
                    keyOf(
                        kinds[word(at) as keyof typeof kinds],
                        column === undefined ? listed.map((token) => unquote(token.text)) : [column],
                    ),
                    name,
                );
                // A name belongs to one constraint. If it stayed, the `references` that follows in
                // a table's foreign key would store it a second time, under the wrong columns.
                name = undefined;
            } else if (word(at) === "check") {
                // Names of checks aren't collected, but must be cleared, or the next key of the
                // same column would get them.
                name = undefined;
            }
        }
    }
    return notes;
}

/** Returns the design with the original names of its keys. */
export function withKeyNames(design: TableDesign, { names }: TableNotes): TableDesign {
    // The names were collected under the columns' original names, so a renamed column has to be
    // looked up by its `was`.
    const before = new Map(design.columns.map(({ name, was = name }) => [name, was]));
    const named = <Key extends Index | ForeignKey>(key: Key, kind: Kind, columns: readonly string[]): Key => {
        const name = names.get(
            keyOf(
                kind,
                columns.map((column) => before.get(column) ?? column),
            ),
        );
        // Only a key without a name gets one, so a name that is already set is kept.
        return key.name === "" && name !== undefined ? { ...key, name } : key;
    };
    return {
        ...design,
        indexes: design.indexes.map((index) =>
            index.role === "primary key" || index.role === "unique key"
                ? named(
                      index,
                      index.role,
                      index.parts.map(({ column }) => column),
                  )
                : index,
        ),
        foreignKeys: design.foreignKeys.map((key) => named(key, "foreign key", key.columns)),
    };
}
