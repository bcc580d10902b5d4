import { open, readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { decodeText } from "../../files/textFormat.ts";
import type { ForeignFormat, ImportFormat } from "../importerContract.ts";

export type Probed = { format: "database" } | { format: Exclude<ImportFormat, "database">; text: string };

/** The first word in the content of an exported file. */
export const exportedKind = "Pelquin connections";

/** In bytes. A file with thousands of connections has one or two million. */
const longestFile = 8 << 20;
const startLength = 4096;

const signs: [format: ForeignFormat, name: RegExp, content: RegExp][] = [
    ["pgpass", /^\.?pgpass(\.conf)?$/i, /^(?!#)(?:\\.|[^\\:\n])+:(?:\d+|\*):(?:\\.|[^\\:\n])*:(?:\\.|[^\\:\n])*:/m],
    ["tnsnames", /^tnsnames.*\.ora$/i, /^[\w.$#-]+(?: *, *[\w.$#-]+)* *=\s*\(\s*(?:DESCRIPTION|ADDRESS)/im],
    ["mysqlOptions", /\.cnf$|^my\.ini$/i, /^\[(?:client|mysql)[^\]\n]*\]/m],
    ["pgService", /^\.?pg_service\.conf$/i, /^\[[^\]\n]+\] *\n(?:(?!\[).*\n)*? *(?:host|hostaddr|dbname|service) *=/m],
];

/** Detects the format of a text by the file name, or else by its beginning. */
export function formatOfText(text: string, name = ""): Exclude<ImportFormat, "database"> {
    const beginning = text.slice(0, 1 << 16);
    if (/^\s*\{/.test(beginning) && beginning.includes(exportedKind)) {
        return "exported";
    }
    const [format] = signs.find(([, names]) => names.test(name)) ?? signs.find(([, , content]) => content.test(beginning)) ?? [];
    return format ?? "addresses";
}

const isUtf16 = ([first, second]: Uint8Array): boolean => (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff);

/** Detects the format of a file by its beginning, and only reads the rest if it is a text that can contain connections. */
export async function probeFile(path: string): Promise<Probed> {
    const found = await stat(path);
    if (!found.isFile()) {
        throw new Error(`${path} is ${found.isDirectory() ? "a folder" : "not a file"}.`);
    }
    const file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(startLength), 0, startLength, 0).finally(() => file.close());
    const start = buffer.subarray(0, bytesRead);
    if (start.toString("latin1").startsWith("SQLite format 3\0")) {
        return { format: "database" };
    }
    if (start.includes(0) && !isUtf16(start)) {
        throw new Error(`${path} isn't a text file, and Pelquin finds connections only in text files.`);
    }
    if (found.size > longestFile) {
        throw new Error(
            `${path} has ${Math.ceil(found.size / (1 << 20))} MB; the limit for files with connections is ${longestFile >> 20} MB. Copy the part with the connections and paste it.`,
        );
    }
    const bytes = await readFile(path);
    const text = (decodeText(bytes) ?? decodeText(bytes, "windows-1252"))?.text.replaceAll(/\r\n?/g, "\n");
    if (text === undefined) {
        throw new Error(`${path} isn't a text file, and Pelquin finds connections only in text files.`);
    }
    return { format: formatOfText(text, basename(path)), text };
}
