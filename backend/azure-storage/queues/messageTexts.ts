// How messages are written in the service's XML.
import { randomUUID } from "node:crypto";

const marks: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const readMark = (whole: string, name: string): string =>
    marks[name] ?? (name.startsWith("#") ? String.fromCodePoint(Number(name.slice(1).replace(/^x/i, "0x"))) : whole);

/** The texts of all messages in an answer, in their order. */
export const textsOf = (xml: string): string[] =>
    [...xml.matchAll(/<MessageText>([^<]*)<\/MessageText>|<MessageText\s*\/>/g)].map(([, text = ""]) =>
        text.replaceAll(/&(#?\w+);/g, readMark),
    );

const waiting = new Map<string, string>();

/**
 * The vendor's client drops line feeds from what it writes. So it gets something to stand in the text's place, which `withTexts` takes out again
 * when the request leaves.
 */
export async function inPlaceOf<Answer>(text: string, send: (place: string) => Promise<Answer>): Promise<Answer> {
    const place = randomUUID();
    // Line ends survive only as numbers.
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
