import { BaseErrorListener, CharStream, type Lexer, type ParserRuleContext, type Token } from "antlr4ng";
import { utf16Offsets } from "./offsets.ts";
import type { ScriptParser } from "./scriptParser.ts";
import { ScriptRecovery, TooManyErrors } from "./scriptRecovery.ts";
import { ScriptTokens } from "./scriptTokens.ts";
import { complaintAbout } from "./syntaxMessages.ts";

/** A syntax error and its position: offsets in UTF-16 units, the end exclusive. */
export interface ScriptError {
    message: string;
    start: number;
    end: number;
    /** From 1. */
    line: number;
    /** From 0, also in UTF-16 units. */
    column: number;
}

export interface ParsedScript<Tree extends ParserRuleContext = ParserRuleContext> {
    tree: Tree;
    tokens: ScriptTokens;
    parser: ScriptParser;
    errors: ScriptError[];
    /** Converts a position of the runtime (code points) into an offset in the text (UTF-16 units). */
    offsetOf: (codePoints: number) => number;
}

const tooDeep = "The statement is nested too deeply to be parsed; take out a part of it, for example into a variable or a view.";

/** More errors than anyone reads. A pasted log has thousands, and each one costs time. */
const mostErrors = 1000;

class ErrorCollector extends BaseErrorListener {
    private readonly errors: ScriptError[];
    private readonly offsetOf: (codePoints: number) => number;

    public constructor(errors: ScriptError[], offsetOf: (codePoints: number) => number) {
        super();
        this.errors = errors;
        this.offsetOf = offsetOf;
    }

    public override syntaxError(recognizer: unknown, symbol: unknown, line: number, column: number, message: string): void {
        this.add(recognizer, symbol, line, column, message);
        if (this.errors.length >= mostErrors) {
            throw new TooManyErrors();
        }
    }

    public add(recognizer: unknown, symbol: unknown, line: number, column: number, message: string): void {
        const token = symbol as Token | null;
        const lexer = recognizer as Lexer;
        const first = token ? token.start : lexer.tokenStartCharIndex;
        const last = token ? Math.max(token.stop, token.start - 1) : first;
        const start = this.offsetOf(first);
        this.errors.push({
            message: token ? message : complaintAbout(lexer.inputStream.getTextFromRange(first, last)),
            start,
            end: this.offsetOf(last + 1),
            line,
            column: start - this.offsetOf(first - column),
        });
    }
}

/** With this many unclosed brackets, every later prediction takes long. */
const mostOpenBrackets = 100;

function hasTooManyBrackets({ predictor, tokens }: ScriptParser): boolean {
    const { openingBracket, closingBracket } = predictor.foresight.grammar.landmarks;
    let open = 0;
    for (const type of tokens.types) {
        open += type === openingBracket ? 1 : type === closingBracket && open > 0 ? -1 : 0;
    }
    return open > mostOpenBrackets;
}

/** The characters of a text. The runtime would first copy them into a list, one by one. */
function charactersOf(text: string): CharStream {
    const data = new Uint32Array(text.length);
    let count = 0;
    for (let index = 0; index < text.length; index += 1) {
        const character = text.codePointAt(index)!;
        data[count] = character;
        count += 1;
        index += character > 0xffff ? 1 : 0;
    }
    return Object.assign(CharStream.fromString(""), { data: data.subarray(0, count) });
}

/** Parses a text with the given lexer, parser and entry rule. It stops early only when there are very many errors. */
export function parseScript<P extends ScriptParser, Tree extends ParserRuleContext>(
    text: string,
    makeLexer: (input: CharStream) => Lexer,
    makeParser: (tokens: ScriptTokens) => P,
    entry: (parser: P) => Tree,
): ParsedScript<Tree> {
    const offsetOf = utf16Offsets(text);
    const errors: ScriptError[] = [];
    const collector = new ErrorCollector(errors, offsetOf);

    /** The tree is incomplete at this point, so the tree of an empty script is returned instead. */
    const withoutTree = (): ParsedScript<Tree> => ({ ...parseScript("", makeLexer, makeParser, entry), errors, offsetOf });

    // The runtime throws an error for each mistake. Describing where in the code that happened would take longer than the parsing.
    const engine = Error as { stackTraceLimit?: number };
    const { stackTraceLimit } = engine;
    engine.stackTraceLimit = 0;
    const lexer = makeLexer(charactersOf(text));
    lexer.removeErrorListeners();
    lexer.addErrorListener(collector);
    let parser: P | undefined;
    try {
        const tokens = new ScriptTokens(lexer);
        parser = makeParser(tokens);
        parser.removeErrorListeners();
        parser.addErrorListener(collector);
        parser.errorHandler = new ScriptRecovery(parser);
        if (hasTooManyBrackets(parser)) {
            const end = tokens.get(tokens.size - 1);
            collector.add(parser, end, end.line, end.column, "Unexpected end of the script.");
            return withoutTree();
        }
        return { tree: entry(parser), tokens, parser, errors, offsetOf };
    } catch (error) {
        if (parser && error instanceof RangeError) {
            // Stack overflow.
            const at = parser.tokens.LT(1)!;
            collector.add(parser, at, at.line, at.column, tooDeep);
            return withoutTree();
        }
        if (error instanceof TooManyErrors) {
            return withoutTree();
        }
        throw error;
    } finally {
        engine.stackTraceLimit = stackTraceLimit!;
    }
}
