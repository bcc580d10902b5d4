/** What an answer is made of. Whatever isn't known stays text: nothing that a model writes becomes a link, a picture or HTML. */
export type Block =
    | { kind: "paragraph" | "heading" | "quote"; text: string }
    | { kind: "list"; isNumbered: boolean; first: number; items: { text: string; depth: number }[] }
    | { kind: "code"; language: string; text: string }
    | { kind: "table"; head: string[]; rows: string[][] }
    | { kind: "line" };

export interface Piece {
    text: string;
    look?: "code" | "strong" | "emphasis";
}

const fence = /^\s*(`{3,}|~{3,})\s*([^\s`]*)/;
const item = /^(\s*)(?:[-*+]|(\d{1,9})[.)])\s+(.*)$/;
const heading = /^#{1,6}\s+(.*?)\s*#*$/;
const ruler = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/;
const tableRuler = /^\s*\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/;

/** The cells between the bars that aren't escaped. */
const cellsOf = (line: string): string[] =>
    line
        .trim()
        .replace(/^\|/, "")
        .replace(/(?<!\\)\|$/, "")
        .split(/(?<!\\)\|/)
        .map((cell) => cell.trim().replaceAll("\\|", "|"));

const isTable = (line: string, next: string | undefined): boolean =>
    line.includes("|")
    && next !== undefined
    && next.includes("-")
    && tableRuler.test(next)
    && cellsOf(line).length === cellsOf(next).length;

/** Reads also what is still being written: a block of code without an end goes on to the end of the text. */
export function blocksOf(text: string): Block[] {
    const lines = text.split(/\r?\n/);
    const blocks: Block[] = [];
    let isOpen = false;
    for (let at = 0; at < lines.length; at++) {
        const line = lines[at]!;
        const [, mark, language = ""] = fence.exec(line) ?? [];
        const [, indent = "", number, words] = item.exec(line) ?? [];
        const last = blocks.at(-1);
        if (mark !== undefined) {
            const rest = lines.slice(at + 1);
            const length = rest.findIndex((other) => other.trim().startsWith(mark) && other.trim().replaceAll(mark[0]!, "") === "");
            const code = length < 0 ? rest : rest.slice(0, length);
            blocks.push({ kind: "code", language: language.toLowerCase(), text: code.join("\n") });
            at += code.length + 1;
            isOpen = false;
        } else if (line.trim() === "") {
            isOpen = false;
        } else if (ruler.test(line)) {
            blocks.push({ kind: "line" });
            isOpen = false;
        } else if (heading.test(line)) {
            blocks.push({ kind: "heading", text: heading.exec(line)![1]! });
            isOpen = false;
        } else if (words !== undefined) {
            const depth = Math.min(4, Math.floor(indent.replaceAll("\t", "    ").length / 2));
            const isNumbered = number !== undefined;
            if (last?.kind === "list" && (depth > 0 || last.isNumbered === isNumbered)) {
                last.items.push({ text: words, depth });
            } else {
                blocks.push({ kind: "list", isNumbered, first: Number(number ?? 1), items: [{ text: words, depth }] });
            }
            isOpen = true;
        } else if (isTable(line, lines[at + 1])) {
            const head = cellsOf(line);
            const end = lines.findIndex((other, place) => place > at + 1 && !other.includes("|"));
            const rows = lines.slice(at + 2, end < 0 ? undefined : end).map((row) => head.map((_, column) => cellsOf(row)[column] ?? ""));
            blocks.push({ kind: "table", head, rows });
            at += rows.length + 1;
            isOpen = false;
        } else if (isOpen && last?.kind === "list") {
            last.items.at(-1)!.text += `\n${line.trim()}`;
        } else {
            const isQuote = line.startsWith(">");
            const kind = isQuote ? "quote" : "paragraph";
            const said = isQuote ? line.replace(/^>\s?/, "") : line;
            if (isOpen && last?.kind === kind) {
                last.text += `\n${said}`;
            } else {
                blocks.push({ kind, text: said });
            }
            isOpen = true;
        }
    }
    return blocks;
}

const marked = /(`+)(.+?)\1(?!`)|\*\*(\S(?:.*?\S)?)\*\*|(?<![\w*])\*(\S(?:[^*]*?\S)?)\*(?![\w*])/gs;

export function piecesOf(text: string): Piece[] {
    const pieces: Piece[] = [];
    let at = 0;
    for (const { 0: whole, 2: code, 3: strong, 4: emphasis, index } of text.matchAll(marked)) {
        if (index > at) {
            pieces.push({ text: text.slice(at, index) });
        }
        pieces.push(
            code === undefined
                ? strong === undefined
                    ? { text: emphasis!, look: "emphasis" }
                    : { text: strong, look: "strong" }
                : { text: code.trim(), look: "code" },
        );
        at = index + whole.length;
    }
    return at < text.length ? [...pieces, { text: text.slice(at) }] : pieces;
}
