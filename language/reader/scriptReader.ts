import { commonEnds } from "../commonEnds.ts";
import type { EngineId } from "../engines.ts";
import { stretchAt } from "./atCursor.ts";
import { readBatch } from "./batches.ts";
import { batchStatements } from "./batchStatements.ts";
import { withoutCommands } from "./commands.ts";
import { lexisOf } from "./lexes.ts";
import type { Command, Piece, Span } from "./pieces.ts";
import { isQuietAt, missedQuote, unclosedMark } from "./quietStretches.ts";
import type { ConsoleState, ReadNext, ReadPiece } from "./readPiece.ts";
import { readStatement } from "./statements.ts";

const engines: Record<EngineId, { readNext: ReadNext; variableMark: string }> = {
    mssql: { readNext: readBatch, variableMark: "$(" },
    oracle: { readNext: readStatement("oracle"), variableMark: "&" },
    pgsql: { readNext: readStatement("pgsql"), variableMark: ":" },
    mysql: { readNext: readStatement("mysql"), variableMark: "" },
    sqlite: { readNext: readStatement("sqlite"), variableMark: "" },
};

const areEqual = (one: ConsoleState, other: ConsoleState): boolean =>
    one.delimiter === other.delimiter && one.variableMark === other.variableMark && one.hasNoRows === other.hasNoRows;

const movedSpan = ({ start, end }: Span, by: number): Span => ({ start: start + by, end: end + by });

/** Returns a copy with all positions moved. */
function movedPiece(piece: Piece, by: number): Piece {
    const moved = { ...piece, ...movedSpan(piece, by) };
    if (moved.rows) {
        moved.rows = movedSpan(moved.rows, by);
    }
    if (moved.kind === "command") {
        moved.argumentsStart += by;
        return moved;
    }
    if (moved.endedBy) {
        moved.endedBy = movedPiece(moved.endedBy, by) as typeof moved.endedBy;
    }
    if (moved.commands) {
        moved.commands = moved.commands.map((command) => movedPiece(command, by) as typeof command);
    }
    return moved;
}

/** A piece that was read, and how far it has moved since. */
interface Known {
    read: ReadPiece;
    by: number;
}

const pieceOf = ({ read, by }: Known): Piece => (by === 0 ? read.piece : movedPiece(read.piece, by));

/** The text from `start` to `end` has been replaced by `text`. */
export interface Change {
    start: number;
    end: number;
    text: string;
}

/** Splits a script into pieces and keeps them up to date as the script changes. */
export class ScriptReader {
    public readonly engine: EngineId;
    readonly #first: ConsoleState;
    #text: string;
    #known: Known[] = [];

    /** `variableMark` and `delimiter` are the settings from commands before this text. */
    public constructor(text: string, engine: EngineId, chosen?: Partial<Pick<ConsoleState, "variableMark" | "delimiter">>) {
        this.engine = engine;
        this.#text = text;
        this.#first = { delimiter: ";", variableMark: engines[engine].variableMark, ...chosen, hasNoRows: false };
        this.#readBehind([], [], 0, 0);
    }

    public get text(): string {
        return this.#text;
    }

    public get pieces(): Piece[] {
        return this.#known.map(pieceOf);
    }

    /** The character that marks variables after the script. */
    public get variableMark(): string {
        return (this.#known.at(-1)?.read.state ?? this.#first).variableMark;
    }

    /** Returns a reader for a later text. It reuses everything that the changes can't have affected. This reader stays as it is. */
    public changedTo(text: string): ScriptReader {
        const { first, last } = commonEnds(this.#text, text);
        const reader = new ScriptReader("", this.engine, this.#first);
        reader.#text = this.#text;
        reader.#known = this.#known;
        reader.change({ start: first, end: this.#text.length - last, text: text.slice(first, text.length - last) });
        return reader;
    }

    /** Reads only the parts again that the change may have affected. */
    public change({ start, end, text }: Change): void {
        const before = this.#known;
        const firstTouched = before.findIndex(({ read, by }) => read.seen + by >= start);
        this.#text = this.#text.slice(0, start) + text + this.#text.slice(end);
        this.#readBehind(before.slice(0, firstTouched < 0 ? before.length : firstTouched), before, end, text.length - (end - start));
    }

    /** Continues reading after the remaining pieces, until a piece after the change ends where one ended before. */
    #readBehind(left: Known[], before: Known[], changeEnd: number, shift: number): void {
        const { readNext } = engines[this.engine];
        const last = left.at(-1);
        let at = last ? last.read.next + last.by : 0;
        let state = last?.read.state ?? this.#first;
        const nextBefore = (index: number): number => before[index]!.read.next + before[index]!.by;
        this.#known = left;
        for (let index = left.length; ;) {
            while (index < before.length && (nextBefore(index) <= changeEnd || nextBefore(index) + shift < at)) {
                index++;
            }
            if (index < before.length && nextBefore(index) + shift === at && areEqual(before[index]!.read.state, state)) {
                for (const { read, by } of before.slice(index + 1)) {
                    left.push({ read, by: by + shift });
                }
                return;
            }
            const read = readNext(this.#text, at, state);
            if (!read) {
                return;
            }
            left.push({ read, by: 0 });
            ({ next: at, state } = read);
        }
    }

    /** Returns the piece that belongs to the cursor. */
    public pieceAt(offset: number): Piece | undefined {
        const index = this.#known.findLastIndex(({ read, by }) => read.piece.start + by <= offset);
        const around = this.#known.slice(Math.max(index, 0), index + 2).map(pieceOf);
        return stretchAt(this.#text, around, offset);
    }

    /** Returns the statement that belongs to the cursor. In a SQL Server batch, it can be sent on its own. */
    public statementAt(offset: number): Piece | undefined {
        const piece = this.pieceAt(offset);
        if (this.engine !== "mssql" || piece?.kind !== "statement") {
            return piece;
        }
        const code = withoutCommands(this.#text, piece);
        const statements = batchStatements(code, { start: 0, end: code.length }).map((span) => movedSpan(span, piece.start));
        const { start, end } = stretchAt(this.#text, statements, offset) ?? piece;
        const commands = piece.commands?.filter((command) => start <= command.start && command.start < end);
        return { kind: "statement", start, end, times: 1, variableMark: piece.variableMark, ...(commands?.length && { commands }) };
    }

    /** Returns the pieces of a part of the script, read as if there were nothing else. */
    public piecesIn({ start, end }: Span): Piece[] {
        const before = this.#known.findLast(({ read, by }) => read.next + by <= start)?.read.state ?? this.#first;
        return new ScriptReader(this.#text.slice(start, end), this.engine, before).pieces.map((piece) => movedPiece(piece, start));
    }

    /** Returns the console commands before a position, including those inside statements. One that ends a statement includes it. */
    public commandsBefore(offset: number): Command[] {
        const commands = this.pieces.flatMap((piece) =>
            piece.kind === "command"
                ? [piece]
                : [...(piece.commands ?? []), ...(piece.endedBy ? [{ ...piece.endedBy, start: piece.start }] : [])],
        );
        return commands.filter(({ end }) => end <= offset);
    }

    /** Whether a position is inside a comment, a string, a quoted name, or the rows of a COPY. */
    public isQuiet(offset: number): boolean {
        const index = this.#known.findIndex(({ read, by }) => read.next + by >= offset);
        const before = index < 0 ? this.#known.at(-1) : this.#known[index - 1];
        const rows = this.#known[index] && pieceOf(this.#known[index]).rows;
        const from = before ? before.read.next + before.by : 0;
        return (rows !== undefined && rows.start <= offset) || isQuietAt(this.#text, offset, from, lexisOf[this.engine]);
    }
}

/** Splits a script as the engine's console does. */
export const piecesOf = (text: string, engine: EngineId): Piece[] => new ScriptReader(text, engine).pieces;

/** Returns the opening mark of a comment, string or quoted name that isn't closed before the end of the text. */
export const unclosedIn = (text: string, engine: EngineId): Span | undefined => unclosedMark(text, lexisOf[engine]);

/** Returns the first quote of this kind whose partner is missing, if the text behind it shows that. */
export const missedQuoteIn = (text: string, quote: string, engine: EngineId): Span | undefined => missedQuote(text, quote, lexisOf[engine]);
