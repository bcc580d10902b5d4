import type { ScriptError } from "../../grammars/common/parse.ts";
import type { EngineId } from "../engines.ts";
import { placedErrors, type ParsedPart } from "../placedErrors.ts";
import { missedQuoteIn, ScriptReader, unclosedIn, type Statement } from "../reader/index.ts";
import { parserText, type ParserText } from "./parserText.ts";
import { mostErrors, type Mistake, type StatementFacts } from "./statementErrors.ts";

/** The result of checking a script. */
export interface Findings {
    errors: ScriptError[];
    /** The number of statements that were not fully checked. */
    unchecked: number;
}

interface KnownStatement<Facts> {
    statement: Statement;
    /** The text, including the mark that ends it. */
    written: string;
    /** Undefined until the statement is needed. */
    facts: Facts | undefined;
}

/** No statement in a script starts like this, but many in routines do. */
const onlyWithin = /^(?:constructor|else|elseif|elsif|end|exception|function|map|member|overriding|procedure|static|when)\b/i;
/** The first mistake of a routine that was cut at its semicolons: `CRAETE PROCEDURE p IS a NUMBER; BEGIN …`. */
const hidesRoutine = /expected '(?:CREATE|FUNCTION|PACKAGE|PROCEDURE|TRIGGER)'\.$/;
/** A line with only a slash ends a routine in SQL*Plus. */
const slashLine = /^[^\S\n]*\/[^\S\n]*$/m;
const cutShort = /^Unexpected end|never closed/;
/** Routines hardly ever contain these. */
const beginsScript = /^(?:alter|comment|create|drop|grant|revoke|truncate|use)\b/i;

const semicolon = /\s*;/y;

/** Returns the end including the final semicolon, or the white space after a batch. Marks that only a console understands are left out. */
function writtenEnd(text: string, engine: EngineId, { end, endedBy }: Statement): number {
    if (engine === "mssql") {
        return endedBy?.start ?? text.length;
    }
    semicolon.lastIndex = end;
    return !endedBy && semicolon.test(text) ? semicolon.lastIndex : end;
}

/**
 * A script at one moment. Each statement is read separately, and only when needed. A statement that was in the script before the last
 * change isn't read again, even if it has moved.
 */
export class CheckedScript<Facts extends StatementFacts = StatementFacts> {
    public readonly reader: ScriptReader;
    protected readonly text: string;
    protected readonly statements: KnownStatement<Facts>[];
    private readonly engine: EngineId;
    /** All positions in the result are relative to the statement, so they stay valid when it moves. */
    private readonly read: (statement: ParserText) => Facts;

    public constructor(text: string, engine: EngineId, read: (statement: ParserText) => Facts, before?: CheckedScript<Facts>) {
        this.text = text;
        this.engine = engine;
        this.read = read;
        const known = new Map(before?.statements.map((one) => [one.written, one]));
        this.reader = before?.reader.changedTo(text) ?? new ScriptReader(text, engine);
        this.statements = this.reader.pieces
            .filter((piece) => piece.kind === "statement")
            .map((statement) => {
                const written = text.slice(statement.start, writtenEnd(text, engine, statement));
                const same = known.get(written);
                return { statement, written, facts: same?.statement.variableMark === statement.variableMark ? same.facts : undefined };
            });
    }

    protected parserTextOf({ statement, written }: KnownStatement<Facts>): ParserText {
        return parserText(this.text, this.engine, statement, written.slice(statement.end - statement.start));
    }

    private factsOf(known: KnownStatement<Facts>): Facts {
        if (!known.facts) {
            const readable = this.parserTextOf(known);
            const facts = this.read(readable);
            known.facts = readable.isPartial && facts.unchecked === 0 ? { ...facts, unchecked: 1 } : facts;
        }
        return known.facts;
    }

    /** Pauses after each statement, since a large script may take long. If a mistake cuts a routine short, the rest of it isn't read. */
    public *check(): Generator<undefined, Findings> {
        const found: (Facts & { start: number })[] = [];
        let isBroken = false;
        let isLeftOver = false;
        let read = 0;
        for (let errors = 0; read < this.statements.length && errors < mostErrors; read++) {
            const known = this.statements[read]!;
            const before = this.statements[read - 1]?.statement.end ?? 0;
            isBroken &&= !slashLine.test(this.text.slice(before, known.statement.start));
            const last = found.at(-1);
            const isInRoutine: boolean =
                isLeftOver
                || (hidesRoutine.test(last?.errors[0]?.message ?? "") && last!.errors.some(({ message }) => cutShort.test(message)));
            isLeftOver = isBroken && (onlyWithin.test(known.written) || (isInRoutine && !beginsScript.test(known.written)));
            if (isLeftOver && last && last.errors.length > 1) {
                last.errors = last.errors.filter(({ message }) => !cutShort.test(message));
            } else if (!isLeftOver) {
                found.push({ start: known.statement.start, ...this.factsOf(known), errors: this.errorsOf(known) });
                errors += this.factsOf(known).errors.length;
            }
            isBroken = !known.statement.endedBy && (isLeftOver || found.at(-1)!.errors.length > 0);
            yield;
        }
        const parts = read < this.statements.length ? found : this.upToOpenQuote(found);
        return {
            errors: placedErrors(this.text, [...parts, ...this.openComment()]),
            unchecked: parts.reduce((sum, { unchecked }) => sum + unchecked, this.statements.length - read),
        };
    }

    /**
     * After a quote without its partner, all code is taken for strings, and the other way round. If that begins in an earlier statement than
     * the last one, only the quote itself is reported.
     */
    private upToOpenQuote(parts: (Facts & { start: number })[]): (Facts & { start: number })[] {
        const { facts, written: end = "" } = this.statements.at(-1) ?? {};
        const mark = facts?.errors.length === 0 ? undefined : unclosedIn(end, this.engine);
        const quote = mark && end.slice(mark.start, mark.end);
        for (const { statement, written } of quote && quote !== "/*" ? this.statements.slice(0, -1) : []) {
            const open = missedQuoteIn(written, quote!, this.engine);
            if (open) {
                const unclosed = { message: `This ${quote} is never closed.`, ...open };
                const isOther = (error: Mistake): boolean => error.end <= open.start && !error.message.endsWith("never closed.");
                return parts
                    .filter(({ start }) => start <= statement.start)
                    .map((part) => (part.start < statement.start ? part : { ...part, errors: [...part.errors.filter(isOther), unclosed] }));
            }
        }
        return parts;
    }

    /** Reports an unclosed comment after the last statement. The text in it never runs. */
    private openComment(): ParsedPart[] {
        const last = this.reader.pieces.at(-1);
        const [rows, endedBy] = last?.kind === "statement" ? [last.rows, last.endedBy] : [];
        const start = Math.max(last?.end ?? 0, rows?.end ?? 0, endedBy?.end ?? 0);
        const rest = this.text.slice(start);
        const mark = rest.includes("/*") ? unclosedIn(rest, this.engine) : undefined;
        return mark ? [{ start, errors: [{ message: `This ${rest.slice(mark.start, mark.end)} is never closed.`, ...mark }] }] : [];
    }

    /** Returns the errors of a statement. If a block or bracket is open, the next CREATE and everything behind it isn't reported. */
    private errorsOf(known: KnownStatement<Facts>): Mistake[] {
        const { errors } = this.factsOf(known);
        if (this.engine === "mssql" || !errors.some(({ message }) => cutShort.test(message))) {
            return errors;
        }
        const sorted = errors.toSorted((one, other) => one.start - other.start);
        const next = sorted.findIndex(({ start }) => beginsScript.test(known.written.slice(start, start + 20)));
        return next < 0 ? sorted : sorted.slice(0, Math.max(next, 1));
    }
}
