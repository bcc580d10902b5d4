import type { Word } from "../reader/index.ts";
import type { Part, PartKind } from "./partedText.ts";
import { longestWhole } from "./statementErrors.ts";

const endsAnother = /^(?:CASE|IF|LOOP|REPEAT|WHILE)$/;

const aroundBlocks = /^(?:BEGIN|END|FUNCTION|PROCEDURE)$/;
const endsCondition = /^(?:DO|LOOP|THEN)$/;

/** Walks through the words outside of all parentheses. */
class Walk {
    public at = 0;
    private readonly words: readonly Word[];
    private readonly end: number;
    /** Whether END is also a name. Then it only ends a block if one of these words follows. */
    private readonly isEndAName: boolean;
    private nextBlock = 0;

    public constructor(words: readonly Word[], isEndAName = false) {
        this.isEndAName = isEndAName;
        this.words = words.filter(({ depth }) => depth === 0);
        this.end = words.at(-1)?.end ?? 0;
    }

    public get isOver(): boolean {
        return this.at >= this.words.length;
    }

    public key(distance = 0): string {
        return this.words[this.at + distance]?.key ?? "";
    }

    /** Moves to the next of the wanted words, ignoring those inside a CASE. */
    public to(wanted: RegExp): void {
        let cases = 0;
        for (this.at += 1; !this.isOver && (cases > 0 || !wanted.test(this.key())); this.at += 1) {
            cases += this.key() === "CASE" ? 1 : this.key() === "END" ? -1 : 0;
        }
    }

    public past(wanted: RegExp): void {
        this.to(wanted);
        this.at += 1;
    }

    /** Returns the part from the next word to a wanted one, and moves past that. */
    public between(wanted: RegExp, kind: PartKind): Part[] {
        const first = this.words[this.at + 1];
        this.to(wanted);
        const last = this.words[this.at - 1];
        this.at += 1;
        return first && last && !this.isPast && last.start >= first.start ? [{ start: first.start, end: last.end, kind }] : [];
    }

    /**
     * Returns the condition from the next word to its THEN, LOOP or DO, and moves past that. If a semicolon comes first, that word is missing,
     * and the part also contains the next statement.
     */
    public condition(ends: RegExp, kind: PartKind, open: PartKind): Part[] {
        const first = this.words[this.at + 1];
        this.to(ends);
        const last = this.words[this.at - 1];
        const found = this.key();
        this.at += this.isOver || endsCondition.test(found) ? 1 : 0;
        return first && last && !this.isPast && last.start >= first.start
            ? [{ start: first.start, end: last.end, kind: found === ";" ? open : kind }]
            : [];
    }

    /** Whether the last search found nothing. */
    private get isPast(): boolean {
        return this.at > this.words.length;
    }

    /** Returns the next of the wanted words, without moving. */
    public next(wanted: RegExp): string {
        let distance = 0;
        while (this.at + distance < this.words.length && !wanted.test(this.key(distance))) {
            distance += 1;
        }
        return this.key(distance);
    }

    /** Whether an END follows before the next BEGIN or routine. */
    public get isInBlock(): boolean {
        while (this.nextBlock < this.words.length && (this.nextBlock < this.at || !aroundBlocks.test(this.words[this.nextBlock]!.key))) {
            this.nextBlock += 1;
        }
        return this.words[this.nextBlock]?.key === "END";
    }

    /** Returns a statement, and stops before its semicolon, or before an END that can't be part of it. */
    public take(kind: PartKind = "statement", end = /^;$/): Part {
        const first = this.words[this.at]!;
        let cases = first.key === "CASE" ? 1 : 0;
        for (this.at += 1; !this.isOver && !end.test(this.key()); this.at += 1) {
            if (cases === 0 && this.key() === "END" && (!this.isEndAName || endsAnother.test(this.key(1)))) {
                break;
            }
            cases += this.key() === "CASE" ? 1 : this.key() === "END" && cases > 0 ? -1 : 0;
        }
        return { start: first.start, end: this.isOver ? this.end : this.words[this.at - 1]!.end, kind };
    }
}

/** The open sections in PL/SQL. Declarations continue to their BEGIN. */
type Section = "declarations" | "statements";

/** Entries among declarations that aren't plain variables or cursors. */
const otherDeclaration = /^(?:BEGIN|END|LANGUAGE|PRAGMA|SUBTYPE|TYPE|;|\$.*)$/;
const isRoutine = /^(?:FUNCTION|PROCEDURE)$/;
/** Statements that can't be declarations. The second ones contain others. */
const beginsOnlyStatement = /^(?:DELETE|INSERT|NULL|RETURN|SELECT|UPDATE)$/;
const beginsOthers = /^(?:FOR|IF|LOOP|WHILE)$/;
/** The words that may come before a method of an object type. */
const beforeMethod = /^(?:CONSTRUCTOR|FINAL|INSTANTIABLE|MAP|MEMBER|NOT|ORDER|OVERRIDING|STATIC)$/;

/** The ends of conditions and ranges, and the words that can't be part of them. */
const upToThen = /^(?:;|BEGIN|DECLARE|FOR|IF|THEN)$/;
const upToLoop = /^(?:;|BEGIN|DECLARE|FOR|IF|LOOP)$/;

/** Returns the statements of a block, a routine or a package that contain no others, up to their semicolons. */
export function plSqlStatements(words: readonly Word[]): Part[] {
    const walk = new Walk(words);
    const found: Part[] = [];
    const open: Section[] = [];
    /** A mistake in a short package is easier to explain if its declarations stay together. */
    const beforeText = (words.at(-1)?.end ?? 0) > longestWhole ? /^(?:BODY|FUNCTION|PACKAGE|PROCEDURE)$/ : isRoutine;
    let isHead = false;
    /** Whether a declaration may start at the next word. */
    let isStart = false;
    let cases = 0;
    while (!walk.isOver) {
        const key = walk.key();
        if (isRoutine.test(key)) {
            // A block without an END hides nothing behind it.
            while (open.at(-1) === "statements") {
                open.pop();
            }
        }
        const mayDeclare = isStart && open.at(-1) === "declarations" && !otherDeclaration.test(key);
        const isStatement = mayDeclare && (beginsOnlyStatement.test(key) || /^[:(.]$/.test(walk.key(1)));
        if (mayDeclare && (isStatement || beginsOthers.test(key)) && walk.isInBlock) {
            // The BEGIN is missing.
            open.pop();
            open.push("statements");
            isStart = false;
            found.push(...(isStatement ? [walk.take("openBegin")] : []));
            continue;
        }
        const declares =
            mayDeclare
            && !(beforeMethod.test(key) && /^(?!NOT$|DEFAULT$)\w/.test(walk.key(2)))
            // `PRCEDURE p IS` isn't a variable either.
            && (key === "CURSOR" || !/^(?:AS|IS)$/.test(walk.next(/^(?:;|:|AS|DEFAULT|IS)$/)));
        isStart = /^(?:DECLARE|;)$/.test(key);
        if (key === "BEGIN" || key === "DECLARE") {
            if (key === "BEGIN" && open.at(-1) === "declarations") {
                open.pop();
            }
            open.push(key === "BEGIN" ? "statements" : "declarations");
            walk.at += 1;
        } else if (declares) {
            // A routine after it means that its semicolon isn't written yet.
            found.push(walk.take("declaration", /^(?:;|BEGIN|FUNCTION|PROCEDURE)$/));
        } else if (open.at(-1) !== "statements") {
            if (key === "END" && cases === 0) {
                open.pop();
            }
            // `RETURN SELF AS RESULT` in a constructor
            const endsHead: boolean = isHead && /^(?:AS|IS)$/.test(key) && walk.key(-1) !== "SELF";
            if (endsHead) {
                open.push("declarations");
                isStart = true;
            }
            cases += key === "CASE" ? 1 : key === "END" && cases > 0 ? -1 : 0;
            isHead = beforeText.test(key) || (isHead && !endsHead && key !== ";");
            walk.at += 1;
        } else if (/^(?:IF|ELSIF|WHEN)$/.test(key)) {
            open.push(...(key === "IF" ? (["statements"] as const) : []));
            const [condition] = walk.condition(upToThen, "condition", key === "WHEN" ? "openWhen" : "openIf");
            // The name of an exception isn't a condition.
            found.push(...(condition && (key !== "WHEN" || condition.kind === "openWhen") ? [condition] : []));
        } else if (/^(?:FOR|WHILE|LOOP)$/.test(key)) {
            open.push("statements");
            if (key === "LOOP") {
                walk.at += 1;
            } else {
                const isFor = key === "FOR";
                found.push(...walk.condition(upToLoop, isFor ? "loop" : "condition", isFor ? "openFor" : "openWhile"));
            }
        } else if (key === "CASE") {
            open.push("statements");
            walk.to(/^WHEN$/);
        } else if (key === "END") {
            open.pop();
            walk.take();
        } else if (/^\$(?:IF|ELSIF)$/.test(key)) {
            walk.past(/^\$THEN$/);
        } else if (key === "<") {
            // <<label>>
            walk.at += 5;
        } else if (/^(?:;|ELSE|EXCEPTION|\$.*)$/.test(key)) {
            walk.at += 1;
        } else {
            found.push(walk.take());
        }
    }
    return found;
}

/** MariaDB has these statements outside of routines, too. */
export const startsBranch = /^(?:CASE|FOR|IF|LOOP|REPEAT|WHILE)$/;

/** Returns the statements of a routine that contain no others, up to their semicolons. Declarations count as part of their block. */
export function mySqlStatements(words: readonly Word[]): Part[] {
    const walk = new Walk(words, true);
    const found: Part[] = [];
    while (!walk.isOver && walk.key() !== "BEGIN" && !(walk.at === 0 && startsBranch.test(walk.key()))) {
        walk.at += 1;
    }
    while (!walk.isOver) {
        const key = walk.key();
        if (/^(?:IF|ELSEIF|WHEN)$/.test(key)) {
            found.push(...walk.condition(/^(?:;|THEN)$/, "condition", "openIf"));
        } else if (key === "WHILE") {
            found.push(...walk.condition(/^(?:;|DO)$/, "condition", "openWhile"));
        } else if (key === "FOR") {
            walk.past(/^DO$/);
        } else if (key === "CASE") {
            walk.to(/^WHEN$/);
        } else if (key === "DECLARE") {
            walk.to(/^(?:;|BEGIN)$/);
        } else if (key === "UNTIL") {
            walk.to(/^END$/);
        } else if (key === "END") {
            walk.take();
        } else if (walk.key(1) === ":") {
            walk.at += 2;
        } else if (/^(?:;|BEGIN|ELSE|LOOP|REPEAT)$/.test(key)) {
            // BEGIN NOT ATOMIC
            walk.at += key === "BEGIN" && walk.key(1) === "NOT" ? 3 : 1;
        } else {
            found.push(walk.take());
        }
    }
    return found;
}

/**
 * Returns the statements of a routine in PostgreSQL's own SQL. They are its whole text, or come after its BEGIN ATOMIC. The value after
 * RETURN counts as a condition.
 */
export function pgSqlStatements(words: readonly Word[]): Part[] {
    const walk = new Walk(words, true);
    const found: Part[] = [];
    const isAtomic = words.some(({ key }, at) => key === "ATOMIC" && words[at - 1]?.key === "BEGIN");
    const isBlock = isAtomic || walk.key() === "BEGIN";
    if (isAtomic) {
        walk.past(/^ATOMIC$/);
    }
    while (!walk.isOver) {
        const key = walk.key();
        if (isBlock && key === "RETURN") {
            found.push(...walk.between(/^;$/, "condition"));
        } else if (isBlock && key === "END") {
            walk.take();
        } else if (key === ";" || (isBlock && key === "BEGIN")) {
            walk.at += 1;
        } else {
            found.push(walk.take());
        }
    }
    return found;
}
