/*
 * Splits a generated statement into plain text and coloured spans. Each match of one regular
 * expression becomes a span, and the text between the matches is passed on unchanged.
 */
import { memo, type ReactNode } from "react";

/** Strings, numbers and the keywords that the program writes into its statements. Names aren't highlighted. */
const parts =
    /(?<string>N?'[^']*(?:''[^']*)*')|(?<number>\b\d+(?:\.\d+)?\b)|(?<keyword>\b(?:INSERT|INTO|VALUES|DEFAULT|OVERRIDING|SYSTEM|VALUE|RETURNING|OUTPUT|DECLARE|TABLE|SELECT|FROM|UPDATE|SET|DELETE|WHERE|AND|NULL|AS|ON|OFF|BEGIN|END|OPEN|FOR|CREATE|ALTER|DROP|ADD|COLUMN|MODIFY|CHANGE|RENAME|TO|TYPE|USING|CONSTRAINT|PRIMARY|FOREIGN|KEY|UNIQUE|CHECK|REFERENCES|INDEX|INCLUDE|NOT|COMMENT|IS|GENERATED|ALWAYS|BY|IDENTITY|STORED|COLLATE|CHARACTER|AFTER|FIRST|CASCADE|RESTRICT|EXEC|COMMIT|TRANSACTION|PRAGMA|VIEW|REPLACE|TRIGGER|FUNCTION|PROCEDURE|SEQUENCE|DOMAIN|SCHEMA)\b)/g;

/** A generated statement in the editor's colours. */
export const SqlText = memo(function SqlText({ text }: { text: string }): ReactNode {
    const shown: ReactNode[] = [];
    // The end of the last match. In "WHERE id = 7" the keyword ends at 5, " id = " follows as
    // plain text, and the number at 11 moves this to 12.
    let from = 0;
    for (const found of text.matchAll(parts)) {
        // The three groups are alternatives, so exactly one is defined in a match. Its name is
        // also the name of the CSS variable with the colour, and both must be renamed together.
        const [kind] = Object.entries(found.groups!).find(([, part]) => part !== undefined)!;
        shown.push(
            text.slice(from, found.index),
            <span key={found.index} style={{ color: `var(--${kind})` }}>
                {found[0]}
            </span>,
        );
        from = found.index + found[0].length;
    }
    return (
        <>
            {shown}
            {text.slice(from)}
        </>
    );
});
