// Writes and reads the texts of messages in the service's XML.
import { randomUUID } from "node:crypto";

const marks: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const readMark = (whole: string, name: string): string =>
    marks[name] ?? (name.startsWith("#") ? String.fromCodePoint(Number(name.slice(1).replace(/^x/i, "0x"))) : whole);

/** Returns the texts of all messages in an answer, in their order. */
export const textsOf = (xml: string): string[] =>
    [...xml.matchAll(/<MessageText>([^<]*)<\/MessageText>|<MessageText\s*\/>/g)].map(([, text = ""]) =>
        text.replaceAll(/&(#?\w+);/g, readMark),
    );

const waiting = new Map<string, string>();

/**
 * The vendor's client drops line feeds from the text. So it is given a placeholder, which `withTexts` replaces with the text when the
 * request is sent.
 */
export async function inPlaceOf<Answer>(text: string, send: (place: string) => Promise<Answer>): Promise<Answer> {
    const place = randomUUID();
    // Line ends are only preserved as numeric references.
    waiting.set(
        place,
        text.replaceAll(/[&<>\r\n\t]/g, (letter) => `&#${letter.charCodeAt(0)};`),
    );
    try {
        return await send(place);
    } finally {
        waiting.delete(place);
    }
}

export const withTexts = (body: string): string =>
    body.replace(/(<MessageText>)([^<]*)/, (whole, tag: string, place: string) => (waiting.has(place) ? tag + waiting.get(place)! : whole));
