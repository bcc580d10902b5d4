import { FileRow, withoutEscapes, written, type RowReader, type RowTaker } from "./fileRow.ts";

const [quote, comma, colon, openList, closeList, openObject, closeObject] = [...'",:[]{}'].map((sign) => sign.charCodeAt(0)) as [
    number,
    number,
    number,
    number,
    number,
    number,
    number,
];

/** Anything longer (in UTF-16 units) isn't one object: a quote or a bracket is missing somewhere. */
const largestObject = 1 << 27;

/** Returned when the text ends in the middle of a value. */
const unfinished = -1;

class SyntaxFault extends Error {
    override readonly message = "The file isn't valid JSON.";
}

const shortEscapes = new Set([...'"\\/bfnrt'].map((sign) => sign.charCodeAt(0)));
const isHexadecimal = (code: number): boolean => (code >= 48 && code <= 57) || ((code | 32) >= 97 && (code | 32) <= 102);

/** Returns the length of the escape at this place, or 0 if it isn't valid in JSON. */
function escapeLength(text: string, at: number): number {
    if (shortEscapes.has(text.charCodeAt(at + 1))) {
        return 2;
    }
    for (let digit = at + 2; digit < at + 6; digit++) {
        if (!isHexadecimal(text.charCodeAt(digit))) {
            return 0;
        }
    }
    return text[at + 1] === "u" ? 6 : 0;
}

/** Returns the first escape between two places that isn't valid in JSON. */
function unknownEscape(text: string, from: number, to: number): string | undefined {
    for (let at = text.indexOf("\\", from); at >= 0 && at < to;) {
        const length = escapeLength(text, at);
        if (length === 0) {
            return /^\\(?:u[\da-f]*|[^])/i.exec(text.slice(at, Math.min(at + 6, to)))![0];
        }
        at = text.indexOf("\\", at + length);
    }
    return undefined;
}

/**
 * Finds the parts of a JSON text without creating values. Each function returns where a part ends, or `unfinished` if the text ends first.
 */
const json = {
    afterBlanks(text: string, from: number): number {
        let at = from;
        while (at < text.length && text.charCodeAt(at) <= 32) {
            at++;
        }
        return at;
    },
    /** Returns the place of the closing quote. */
    textEnd(text: string, open: number): number {
        for (let at = text.indexOf('"', open + 1); at >= 0; at = text.indexOf('"', at + 1)) {
            let slash = at - 1;
            while (text.charCodeAt(slash) === 92) {
                slash--;
            }
            if ((at - slash) % 2 === 1) {
                return at;
            }
        }
        return unfinished;
    },
    /** Returns the place after an object or a list. */
    nestedEnd(text: string, open: number): number {
        let depth = 0;
        for (let at = open; at < text.length; at++) {
            const code = text.charCodeAt(at);
            if (code === quote) {
                at = json.textEnd(text, at);
                if (at < 0) {
                    return unfinished;
                }
            } else if (code === openObject || code === openList) {
                depth++;
            } else if ((code === closeObject || code === closeList) && --depth === 0) {
                return at + 1;
            }
        }
        return unfinished;
    },
    /** Returns the place after a number, true, false or null. */
    wordEnd(text: string, from: number): number {
        for (let at = from; at < text.length; at++) {
            const code = text.charCodeAt(at);
            if (code <= 32 || code === comma || code === closeObject || code === closeList) {
                return at;
            }
        }
        return unfinished;
    },
    valueEnd(text: string, from: number): number {
        const code = text.charCodeAt(from);
        if (code === quote) {
            const end = json.textEnd(text, from);
            return end < 0 ? end : end + 1;
        }
        return code === openObject || code === openList ? json.nestedEnd(text, from) : json.wordEnd(text, from);
    },
    /** Returns where the value of a member begins, given the end of its name. */
    memberValue(text: string, nameEnd: number): number {
        const at = json.afterBlanks(text, nameEnd + 1);
        if (at < text.length && text.charCodeAt(at) !== colon) {
            throw new SyntaxFault();
        }
        const value = json.afterBlanks(text, at + 1);
        return value < text.length ? value : unfinished;
    },
};

function nameAt(text: string, from: number, to: number): string {
    if (unknownEscape(text, from, to) !== undefined) {
        throw new SyntaxFault();
    }
    const name = text.slice(from, to);
    return name.includes("\\") ? withoutEscapes(name) : name;
}

/**
 * If the text is one object, returns the name of the member with the list of rows, after the names of the objects around it. `text` may be
 * just the beginning of a file.
 */
export function listWithin(text: string): string[] | undefined {
    const open = json.afterBlanks(text, 0);
    if (text.charCodeAt(open) !== openObject) {
        return undefined;
    }
    try {
        const end = json.nestedEnd(text, open);
        return end !== unfinished && json.afterBlanks(text, end) < text.length ? undefined : findList(text, open);
    } catch (error) {
        if (error instanceof SyntaxFault) {
            return undefined;
        }
        throw error;
    }
}

function findList(text: string, open: number, deepest = 5): string[] | undefined {
    const lists: string[][] = [];
    const objects: [name: string, open: number][] = [];
    let members = 0;
    let isWhole = true;
    for (let at = json.afterBlanks(text, open + 1); text.charCodeAt(at) === quote; members++) {
        const nameEnd = json.textEnd(text, at);
        const value = nameEnd < 0 ? nameEnd : json.memberValue(text, nameEnd);
        if (value < 0) {
            isWhole = false;
            break;
        }
        const name = nameAt(text, at + 1, nameEnd);
        if (text.charCodeAt(value) === openObject) {
            objects.push([name, value]);
        } else if (text.charCodeAt(value) === openList && text.charCodeAt(json.afterBlanks(text, value + 1)) === openObject) {
            lists.push([name]);
        }
        const valueEnd = json.valueEnd(text, value);
        if (valueEnd < 0) {
            isWhole = false;
            break;
        }
        at = json.afterBlanks(text, json.afterBlanks(text, valueEnd) + 1);
    }
    // An object with other values may be a row itself. Several objects with lists are a dictionary, whose lists belong together.
    if (lists.length === 0 && objects.length >= members && deepest > 0) {
        const found = objects.flatMap(([name, inner]) => {
            const list = findList(text, inner, deepest - 1);
            return list ? [[name, ...list]] : [];
        });
        return found.length === 1 ? found[0] : undefined;
    }
    return lists.length === 1 || !isWhole ? lists[0] : undefined;
}

/**
 * Finds the objects in a text that arrives in pieces: the objects in a list, in a list `within` other objects, or one after the other. Their
 * values stay as they are written.
 */
export class JsonReader implements RowReader {
    /** The member names of all objects so far. */
    readonly names: string[];
    private readonly columns: Map<string, number>;
    private readonly within: readonly string[] | undefined;
    private readonly take: RowTaker;
    private readonly row = new FileRow();
    private place: "start" | "members" | "list" | "skipped" | "lines" = "start";
    /** The number of objects from `within` that are open inside the outer one. */
    private inside = 0;
    /** The number of brackets that are open in the skipped value. */
    private depth = 0;
    private rest = "";
    private enough = 0;
    /** The next backslash after the start of the current value. */
    private slash = 0;
    /** Why the current object can't be a row. */
    private fault: string | undefined;

    constructor(names: readonly string[], within: readonly string[] | undefined, take: RowTaker) {
        this.names = [...names];
        this.columns = new Map(names.map((name, column) => [name, column]));
        this.within = within;
        this.take = take;
    }

    write(piece: string): void {
        this.rest += piece;
        if (this.rest.length >= this.enough) {
            this.read();
            if (this.rest.length > largestObject) {
                throw new Error(`Object ${this.row.line + 1} has no end: a quote or a bracket is missing in it.`);
            }
            this.enough = this.rest.length * 2;
        }
    }

    end(): void {
        // A number is only complete once something follows it.
        this.rest += "\n";
        this.read();
        const isWhole = this.place === "lines" && this.rest.trim() === "";
        if (!isWhole && this.place !== "start") {
            this.take.broken({ line: this.row.line + 1, value: this.rest.trim(), why: "The file ends in the middle" });
        }
    }

    private read(): void {
        const text = this.rest;
        let at = 0;
        this.slash = -1;
        this.row.text = text;
        for (;;) {
            at = json.afterBlanks(text, at);
            const next = at < text.length ? this.step(text, at) : unfinished;
            if (next === unfinished) {
                break;
            }
            at = next;
        }
        this.rest = text.slice(at);
    }

    /** Reads the part that begins at this place and returns where it ends. */
    private step(text: string, at: number): number {
        const code = text.charCodeAt(at);
        switch (this.place) {
            case "start":
                this.place = code === openList ? "list" : code === openObject && this.within !== undefined ? "members" : "lines";
                return this.place === "lines" ? at : at + 1;
            case "members":
                return this.member(text, at, code);
            case "list":
                if (code === closeList) {
                    // Another list may follow, or another object with one.
                    this.place = this.within === undefined ? "start" : "members";
                }
                return code === comma || code === closeList ? at + 1 : this.object(text, at);
            case "skipped":
                return this.skip(text, at);
            default:
                return this.object(text, at);
        }
    }

    private member(text: string, at: number, code: number): number {
        if (code === comma || code === closeObject) {
            if (code === closeObject && this.inside-- === 0) {
                this.inside = 0;
                this.place = "start";
            }
            return at + 1;
        }
        const nameEnd = code === quote ? json.textEnd(text, at) : at;
        const value = nameEnd < 0 ? nameEnd : json.memberValue(text, nameEnd);
        if (value < 0) {
            return unfinished;
        }
        const first = text.charCodeAt(value);
        const isLast = this.inside + 1 === this.within!.length;
        if (first === (isLast ? openList : openObject) && nameAt(text, at + 1, nameEnd) === this.within![this.inside]) {
            this.place = isLast ? "list" : "members";
            this.inside += isLast ? 0 : 1;
            return value + 1;
        }
        if (first === openObject || first === openList) {
            this.place = "skipped";
            return value;
        }
        return json.valueEnd(text, value);
    }

    /** Skips a value that has no rows. It can be larger than the memory. */
    private skip(text: string, from: number): number {
        for (let at = from; at < text.length; at++) {
            const code = text.charCodeAt(at);
            if (code === quote) {
                const end = json.textEnd(text, at);
                if (end < 0) {
                    return at > from ? at : unfinished;
                }
                at = end;
            } else if (code === openObject || code === openList) {
                this.depth++;
            } else if ((code === closeObject || code === closeList) && --this.depth === 0) {
                this.place = "members";
                return at + 1;
            }
        }
        return text.length;
    }

    private object(text: string, at: number): number {
        try {
            if (text.charCodeAt(at) === openObject) {
                const end = this.members(text, at);
                if (end !== unfinished && this.fault !== undefined) {
                    this.broken(text.slice(at, end), this.fault);
                } else if (end !== unfinished) {
                    this.row.line++;
                    this.take.row(this.row);
                }
                return end;
            }
            const end = json.valueEnd(text, at);
            if (end > at) {
                this.broken(text.slice(at, end), "Not an object");
            }
            if (end !== at) {
                return end;
            }
        } catch (error) {
            if (!(error instanceof SyntaxFault)) {
                throw error;
            }
        }
        const lineEnd = text.indexOf("\n", at);
        if (this.place === "list") {
            const found = text.slice(at, at + 60).trim();
            throw new Error(`Object ${this.row.line + 1} isn't valid JSON, so the ones after it can't be found. It begins with ${found}`);
        }
        if (lineEnd >= 0) {
            this.broken(text.slice(at, lineEnd), "Not valid JSON");
        }
        return lineEnd;
    }

    private broken(value: string, why: string): void {
        this.row.line++;
        this.take.broken({ line: this.row.line, value, why });
    }

    /** Finds the values of an object and returns where the object ends. */
    private members(text: string, open: number): number {
        const { row, names } = this;
        this.fault = undefined;
        row.how.fill(written.nothing, 0, names.length);
        row.from.fill(0, 0, names.length);
        row.to.fill(0, 0, names.length);
        let expected = 0;
        let at = json.afterBlanks(text, open + 1);
        while (text.charCodeAt(at) !== closeObject) {
            if (at >= text.length) {
                return unfinished;
            }
            if (text.charCodeAt(at) !== quote) {
                throw new SyntaxFault();
            }
            const nameEnd = json.textEnd(text, at);
            const value = nameEnd < 0 ? nameEnd : json.memberValue(text, nameEnd);
            const end = value < 0 ? value : json.valueEnd(text, value);
            if (end < 0) {
                return unfinished;
            }
            const column = this.columnOf(text, at + 1, nameEnd, expected);
            expected = column + 1;
            this.set(text, column, value, end);
            at = json.afterBlanks(text, end);
            if (text.charCodeAt(at) === comma) {
                at = json.afterBlanks(text, at + 1);
            } else if (at < text.length && text.charCodeAt(at) !== closeObject) {
                throw new SyntaxFault();
            }
        }
        row.count = names.length;
        return at + 1;
    }

    /** Most objects list their members in the same order. */
    private columnOf(text: string, from: number, to: number, expected: number): number {
        const likely = this.names[expected];
        if (likely !== undefined && likely.length === to - from && text.startsWith(likely, from)) {
            return expected;
        }
        const name = nameAt(text, from, to);
        let column = this.columns.get(name);
        if (column === undefined) {
            column = this.names.push(name) - 1;
            this.columns.set(name, column);
        }
        return column;
    }

    private set(text: string, column: number, from: number, to: number): void {
        const code = text.charCodeAt(from);
        if (code === quote) {
            if (this.slash < from) {
                const slash = text.indexOf("\\", from);
                this.slash = slash < 0 ? Infinity : slash;
            }
            const isEscaped = this.slash < to;
            const unknown = isEscaped ? unknownEscape(text, from, to - 1) : undefined;
            if (unknown !== undefined) {
                this.fault ??= `${this.names[column]} has ${unknown}, which isn't valid in JSON. A backslash is written as \\\\`;
            }
            this.row.set(column, from + 1, to - 1, isEscaped ? written.escaped : written.quoted);
        } else if (code === openObject || code === openList) {
            this.row.set(column, from, to, written.nested);
        } else if (to - from === 4 && text.startsWith("null", from)) {
            this.row.set(column, from, from, written.nothing);
        } else {
            this.row.set(column, from, to, written.plain);
        }
    }
}
