export interface MarkupEvent {
    kind: "comment" | "cdata" | "pi" | "decl" | "tag";
    /** The position of its "<". */
    start: number;
    /** The position after its last character. */
    end: number;
    /** Only for tags, like the next two properties. In lower case. */
    name?: string;
    closing?: boolean;
    selfClosing?: boolean;
}

/** The first match counts, since `<!` alone begins a declaration. */
const constructs = [
    { kind: "comment", opener: "<!--", terminator: "-->" },
    { kind: "cdata", opener: "<![CDATA[", terminator: "]]>" },
    { kind: "pi", opener: "<?", terminator: "?>" },
    { kind: "decl", opener: "<!", terminator: ">" },
] as const;

const tagName = /^<\/?([A-Za-z_:][\w.:-]*)/;

/** The length of "<" and the part of a name that is read. */
const nameWindow = 258;

/** The position after the next terminator, or the end of the text if there is none. */
export function findConstructEnd(text: string, from: number, terminator: string): number {
    const at = text.indexOf(terminator, from);
    return at < 0 ? text.length : at + terminator.length;
}

/** The position after the ">" that closes the tag opened at `start`, or -1. A ">" inside a quoted value doesn't close the tag. */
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

/** Finds the markup in a raw text in a single pass, until `visit` returns false. */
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
                // A "<" in plain text. Its end isn't searched for, since that would read the rest of the text again for each one.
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
