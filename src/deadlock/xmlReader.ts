import { SaxesParser } from "saxes";

export interface XmlElementEntry {
    name: string;
    attributes: ReadonlyMap<string, string>;
    children: XmlEntry[];
}

/** An element or a piece of text. */
export type XmlEntry = XmlElementEntry | string;

export class XmlSyntaxError extends Error {
    /** Starts at 1. */
    public readonly line: number;
    /** Starts at 1. */
    public readonly column: number;

    public constructor(message: string, line: number, column: number) {
        super(message);
        this.line = line;
        this.column = column;
    }
}

/**
 * Checks a complete document and returns its entries in document order. Elements after the first `maxElements` are checked but not kept, so
 * that a document with huge numbers of tiny elements can't fill the memory.
 */
export function readXmlEntries(text: string, maxElements: number): XmlEntry[] {
    // A document that declares XML 1.1 could otherwise contain control characters.
    const parser = new SaxesParser({ position: false, defaultXMLVersion: "1.0", forceXMLVersion: true });
    // The parser's own table inherits from Object, so `&constructor;` would not be an undefined entity.
    parser.ENTITIES = Object.assign(Object.create(null) as Record<string, string>, { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" });

    const topLevel: XmlEntry[] = [];
    const open = [topLevel];
    let elements = 0;
    const addText = (data: string): void => {
        if (elements <= maxElements) {
            const siblings = open.at(-1)!;
            const before = siblings.at(-1);
            if (typeof before === "string") {
                siblings[siblings.length - 1] = before + data;
            } else {
                siblings.push(data);
            }
        }
    };

    parser.on("error", ({ message }) => {
        throw new XmlSyntaxError(message, parser.line, parser.column);
    });
    parser.on("text", addText);
    parser.on("cdata", addText);
    parser.on("opentag", ({ name, attributes }) => {
        elements++;
        if (elements <= maxElements) {
            const children: XmlEntry[] = [];
            open.at(-1)!.push({ name, attributes: new Map(Object.entries(attributes)), children });
            open.push(children);
        }
    });
    parser.on("closetag", () => {
        if (elements <= maxElements) {
            open.pop();
        }
    });
    parser.write(text).close();
    return topLevel;
}
