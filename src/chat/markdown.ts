import { Lexer, Tokenizer, type Token, type Tokens } from "marked";

/** The blocks of an answer. Anything unknown stays text, so nothing that a model writes becomes a link, a picture or HTML. */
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

const deepest = 4;

class AnswerTokenizer extends Tokenizer {
    /** The text that was read last, and the same text without asterisks inside words. It is cached because each mark needs it. */
    private lastMasked = "";
    private withoutInner = "";

    public override html = (): undefined => undefined;
    public override tag = (): undefined => undefined;
    public override def = (): undefined => undefined;
    public override link = (): undefined => undefined;
    public override reflink = (): undefined => undefined;
    public override autolink = (): undefined => undefined;
    public override url = (): undefined => undefined;
    public override del = (): undefined => undefined;

    /** The first line without a bar ends the table, not only an empty one. */
    public override table(source: string): Tokens.Table | undefined {
        const end = /\n[^\n|]+(?:\n|$)/.exec(source)?.index;
        return super.table(end === undefined ? source : source.slice(0, end + 1));
    }

    /** An asterisk within a word or a calculation is an ordinary character, as in 2*3*4. */
    public override emStrong(source: string, masked: string, before = ""): Tokens.Em | Tokens.Strong | undefined {
        if (this.lastMasked !== masked) {
            this.lastMasked = masked;
            this.withoutInner = masked.replaceAll(/(?<=\w)\*+(?=\w)/g, (stars) => "x".repeat(stars.length));
        }
        return /\w$/.test(before) ? undefined : super.emStrong(source, this.withoutInner, before);
    }
}

const options = { tokenizer: new AnswerTokenizer(), gfm: true };

/** Nested items go into the same list with a greater indent. */
function addList({ ordered, start, items }: Tokens.List, depth: number, blocks: Block[]): void {
    items.forEach(({ task, checked, tokens }, at) => {
        const [first, ...others] = tokens;
        const isText = first?.type === "text" || first?.type === "paragraph";
        const text = `${task ? `[${checked ? "x" : " "}] ` : ""}${isText ? (first as Tokens.Text).text : ""}`;
        const last = blocks.at(-1);
        if (last?.kind === "list" && (depth > 0 || at > 0)) {
            last.items.push({ text, depth });
        } else {
            blocks.push({ kind: "list", isNumbered: ordered, first: Number(start || 1) + at, items: [{ text, depth }] });
        }
        addBlocks(isText ? others : tokens, Math.min(deepest, depth + 1), blocks);
    });
}

function addBlocks(tokens: readonly Token[], depth: number, blocks: Block[]): void {
    for (const token of tokens) {
        switch (token.type) {
            case "space":
                break;
            case "hr":
                blocks.push({ kind: "line" });
                break;
            case "code": {
                const { lang = "", text } = token as Tokens.Code;
                blocks.push({ kind: "code", language: lang.split(" ")[0]!.toLowerCase(), text });
                break;
            }
            case "table": {
                const { header, rows } = token as Tokens.Table;
                blocks.push({ kind: "table", head: header.map(({ text }) => text), rows: rows.map((row) => row.map(({ text }) => text)) });
                break;
            }
            case "list":
                addList(token as Tokens.List, depth, blocks);
                break;
            default: {
                const kind = token.type === "heading" ? "heading" : token.type === "blockquote" ? "quote" : "paragraph";
                blocks.push({ kind, text: "text" in token ? String(token.text) : token.raw });
            }
        }
    }
}

/** Thousands of nested marks would overflow the call stack. Such a text stays as it is. */
function orPlain<Read>(read: () => Read, plain: Read): Read {
    try {
        return read();
    } catch (error) {
        if (error instanceof RangeError) {
            return plain;
        }
        throw error;
    }
}

/** Also reads text that is still being written: a code block without an end continues to the end of the text. */
export function blocksOf(text: string): Block[] {
    const read = (): Block[] => {
        const blocks: Block[] = [];
        addBlocks(new Lexer(options).blockTokens(text), 0, blocks);
        return blocks;
    };
    return orPlain(read, [{ kind: "paragraph", text }]);
}

const looks: Partial<Record<string, Piece["look"]>> = { codespan: "code", strong: "strong", em: "emphasis" };

const piecesIn = (tokens: readonly Token[], outer?: Piece["look"]): Piece[] =>
    tokens.flatMap((token): Piece[] => {
        const look = looks[token.type] ?? outer;
        if ("tokens" in token && token.tokens) {
            return piecesIn(token.tokens, look);
        }
        const text = token.type === "br" ? "\n" : "text" in token ? String(token.text) : token.raw;
        return [{ text, ...(look && { look }) }];
    });

export const piecesOf = (text: string): Piece[] => orPlain(() => piecesIn(Lexer.lexInline(text, options)), [{ text }]);
