import { open, writeFile } from "node:fs/promises";
import type { EngineId } from "../../language/engines.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { scriptText } from "../ddl/scriptText.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { formatDefinitionForDiff } from "./definitionEquality.ts";

/** The positions of an object's two texts in the file, in bytes. Equal texts are stored once. */
export type TextPlaces = [from: number, length: number, otherFrom: number, otherLength: number];

/** Longer lines were written by a server without line breaks. */
const longestLine = 80;

const setting = /^set \w/i;

function textOf(engine: EngineId, object: SchemaObject | undefined): string {
    const statements = object ? schemaDdl(engine, [object]).statements.filter((statement) => !setting.test(statement)) : [];
    return scriptText(engine, statements);
}

/** Quoted names and strings, which may contain words and spaces that mean nothing there. */
const quoted = /'[^'\\]*(?:\\.[^'\\]*)*'|"[^"]*"|`[^`]*`|\[[^\]]*\]/gs;
const kept = /\uE000(\d+)\uE001/g;

function laidOutText(text: string): string {
    const quotes: string[] = [];
    const plain = text.replaceAll(quoted, (quote) => `\uE000${quotes.push(quote) - 1}\uE001`);
    return formatDefinitionForDiff(plain).replaceAll(kept, (sign, number: string) => quotes[Number(number)] ?? sign);
}

/** Returns an object's text as it is now and as it would be, split so that each difference is on its own line. */
export function shownTexts(engine: EngineId, now: SchemaObject | undefined, afterwards: SchemaObject | undefined): [string, string] {
    const texts: [string, string] = [textOf(engine, now), now === afterwards ? "" : textOf(engine, afterwards)];
    if (now === afterwards) {
        texts[1] = texts[0];
    }
    const isView = (now ?? afterwards)?.kind === "view";
    if (isView && texts.some((text) => text.split("\n").some((line) => line.length > longestLine))) {
        const laidOut = texts.map(laidOutText) as [string, string];
        // Splitting removes spaces inside comments. If that was the only difference, the original texts are shown.
        return laidOut[0] === laidOut[1] && texts[0] !== texts[1] ? texts : laidOut;
    }
    return texts;
}

/** Writes the texts one after another, and returns their positions. */
export async function writeTexts(path: string, texts: Iterable<[string, string]>): Promise<TextPlaces[]> {
    const pieces: Buffer[] = [];
    let end = 0;
    const add = (text: string): [number, number] => {
        const bytes = Buffer.from(text);
        pieces.push(bytes);
        end += bytes.length;
        return [end - bytes.length, bytes.length];
    };
    const places: TextPlaces[] = [];
    for (const [now, afterwards] of texts) {
        const own = add(now);
        places.push([...own, ...(now === afterwards ? own : add(afterwards))]);
    }
    await writeFile(path, Buffer.concat(pieces), { mode: 0o600 });
    return places;
}

export async function readTexts(path: string, [from, length, otherFrom, otherLength]: TextPlaces): Promise<[string, string]> {
    const file = await open(path);
    try {
        const read = async (at: number, size: number): Promise<string> =>
            size === 0 ? "" : (await file.read(Buffer.alloc(size), 0, size, at)).buffer.toString();
        return [await read(from, length), await read(otherFrom, otherLength)];
    } finally {
        await file.close();
    }
}
