export interface MarkupEvent {
    kind: "comment" | "cdata" | "pi" | "decl" | "tag";
    /** Where its "<" stands. */
    start: number;
    /** Just past its last character. */
    end: number;
    /** Tags only, like the two below: in lower case. */
    name?: string;
    closing?: boolean;
    selfClosing?: boolean;
}

/** The first that fits: `<!` alone opens a declaration. */
const constructs = [
    { kind: "comment", opener: "<!--", terminator: "-->" },
    { kind: "cdata", opener: "<![CDATA[", terminator: "]]>" },
    { kind: "pi", opener: "<?", terminator: "?>" },
    { kind: "decl", opener: "<!", terminator: ">" },
] as const;

const tagName = /^<\/?([A-Za-z_:][\w.:-]*)/;

/** "<" and what may be read of a name behind it. */
const nameWindow = 258;

/** Just past the next terminator, or the end of the text when there is none. */
export function findConstructEnd(text: string, from: number, terminator: string): number {
    const at = text.indexOf(terminator, from);
    return at < 0 ? text.length : at + terminator.length;
}

/** Just past the ">" that closes the tag opened at `start`, or -1. A ">" inside a quoted value closes nothing. */
export function findTagEnd(text: string, start: number): number {
    for (let at = start + 1; at < text.length; at++) {
        const character = text[at];
        if (character === ">") {
            return at + 1;
        }
        if (character === '"' || character === "'") {
            at = text.indexOf(character, at + 1);
            if (at < 0) {
                return -1;
            }
        }
    }
    return -1;
}

/** Finds the markup of a raw text in one forward pass, until `visit` returns false. */
export function scanMarkup(text: string, visit: (event: MarkupEvent) => boolean | void): void {
    const lastClose = text.lastIndexOf(">");
    let position = 0;
    for (;;) {
        const start = text.indexOf("<", position);
        if (start < 0) {
            return;
        }
        let event: MarkupEvent;
        const construct = constructs.find(({ opener }) => text.startsWith(opener, start));
        if (construct) {
            const { kind, opener, terminator } = construct;
            event = { kind, start, end: findConstructEnd(text, start + opener.length, terminator) };
        } else {
            if (start > lastClose) {
                return;
            }
            const name = tagName.exec(text.slice(start, start + nameWindow))?.[1];
            if (name === undefined) {
                // A "<" of plain text. Its end is never sought: that would read the rest again at each one.
                position = start + 1;
                continue;
            }
            const end = findTagEnd(text, start);
            if (end < 0) {
                return;
            }
            const closing = text[start + 1] === "/";
            event = { kind: "tag", start, end, name: name.toLowerCase(), closing, selfClosing: !closing && text[end - 2] === "/" };
        }
        if (visit(event) === false) {
            return;
        }
        position = event.end;
    }
}
