import type { Span, Word } from "../reader/index.ts";

/** The words outside of all brackets, with the place that one has reached. */
class Walk {
    public at = 0;
    private readonly words: readonly Word[];
    private readonly end: number;

    public constructor(words: readonly Word[]) {
        this.words = words.filter(({ depth }) => depth === 0);
        this.end = words.at(-1)?.end ?? 0;
    }

    public get isOver(): boolean {
        return this.at >= this.words.length;
    }

    public key(distance = 0): string {
        return this.words[this.at + distance]?.key ?? "";
    }

    /** Goes to the next of some words that is no part of a CASE. */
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

    /** Takes a statement, and leaves the semicolon behind it. */
    public take(): Span {
        const first = this.words[this.at]!;
        while (!this.isOver && this.key() !== ";") {
            this.at += 1;
        }
        return { start: first.start, end: this.isOver ? this.end : this.words[this.at - 1]!.end };
    }
}

/** What is open in PL/SQL. Declarations go on to their BEGIN. */
type Part = "declarations" | "statements";

/** The statements of a block, a routine or a package that hold no others, up to their semicolons. */
export function plSqlStatements(words: readonly Word[]): Span[] {
    const walk = new Walk(words);
    const found: Span[] = [];
    const open: Part[] = [];
    let isHead = false;
    let cases = 0;
    while (!walk.isOver) {
        const key = walk.key();
        if (key === "BEGIN" || key === "DECLARE") {
            if (key === "BEGIN" && open.at(-1) === "declarations") {
                open.pop();
            }
            open.push(key === "BEGIN" ? "statements" : "declarations");
            walk.at += 1;
        } else if (open.at(-1) !== "statements") {
            if (key === "END" && cases === 0) {
                open.pop();
            } else if (isHead && /^(?:AS|IS)$/.test(key)) {
                open.push("declarations");
            }
            cases += key === "CASE" ? 1 : key === "END" && cases > 0 ? -1 : 0;
            isHead = /^(?:FUNCTION|PROCEDURE)$/.test(key) || (isHead && !/^(?:AS|IS|;)$/.test(key));
            walk.at += 1;
        } else if (/^(?:IF|ELSIF|WHEN)$/.test(key)) {
            open.push(...(key === "IF" ? (["statements"] as const) : []));
            walk.past(/^THEN$/);
        } else if (/^(?:FOR|WHILE|LOOP)$/.test(key)) {
            open.push("statements");
            walk.at -= key === "LOOP" ? 1 : 0;
            walk.past(/^LOOP$/);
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

/** The statements of a routine that hold no others, up to their semicolons. Declarations count as a part of their block. */
export function mySqlStatements(words: readonly Word[]): Span[] {
    const walk = new Walk(words);
    const found: Span[] = [];
    while (!walk.isOver && walk.key() !== "BEGIN") {
        walk.at += 1;
    }
    while (!walk.isOver) {
        const key = walk.key();
        if (/^(?:IF|ELSEIF|WHEN)$/.test(key)) {
            walk.past(/^THEN$/);
        } else if (/^(?:FOR|WHILE)$/.test(key)) {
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
