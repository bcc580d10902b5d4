import { SaxesParser } from "saxes";

export interface XmlElementEntry {
    name: string;
    attributes: ReadonlyMap<string, string>;
    children: XmlEntry[];
}

/** An element, or a stretch of character data. */
export type XmlEntry = XmlElementEntry | string;

export class XmlSyntaxError extends Error {
    /** Counted from 1. */
    public readonly line: number;
    /** Counted from 1. */
    public readonly column: number;

    public constructor(message: string, line: number, column: number) {
        super(message);
        this.line = line;
        this.column = column;
    }
}

/**
 * Checks a whole document and gives its entries in document order. Elements beyond the first `maxElements`
 * are checked but not kept, so that a document of nothing but tiny elements can't fill the memory.
 */
export function readXmlEntries(text: string, maxElements: number): XmlEntry[] {
    // Declared XML 1.1 would let control characters in.
    const parser = new SaxesParser({ position: false, defaultXMLVersion: "1.0", forceXMLVersion: true });
    // Its own table inherits from Object: there `&constructor;` is no undefined entity.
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
