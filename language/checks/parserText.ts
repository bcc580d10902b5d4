import type { EngineId } from "../engines.ts";
import { consoleParts, wordsIn, type Span, type Statement, type Variable } from "../reader/index.ts";

/** A statement in a form that a parser can read. All positions are the same as in the statement. */
export interface ParserText {
    /** With spaces in place of everything that only the console understands, and words in place of its variables. */
    text: string;
    /** The text directly after it: nothing, white space or a semicolon. */
    closing: string;
    variables: Span[];
    /** Whether the statement has code that isn't in the text. */
    isPartial?: boolean;
    /** How many times longer the text is that this is an excerpt of. */
    share?: number;
}

/** Returns a word, a string or a quoted name of the same length as the variable. */
function standIn({ form, isInString, start, end }: Variable): string {
    const length = end - start;
    const quote = { string: "'", name: '"', plain: "", existence: "" }[form];
    return quote === "" || isInString ? "x".padEnd(length, "_") : ` ${quote}${"x".repeat(length - 3)}${quote}`;
}

/** Alone on its line, the dot ends the text that SQL*Plus stores to run. */
const endOfBuffer = /\n[^\S\n]*\.[^\S\n]*\n/g;

/** Everything after it is Java or JavaScript, in which an apostrophe doesn't start a string. */
const beforeJava = /^create\b[^;']{0,200}?\b(?:java\s+source\b[^;']{0,200}?\s(?:as|is)\s|mle\s+language\s+javascript\s*\{\{)/i;

/** The grammar doesn't know a label before an anonymous block. */
const firstLabels = /^(?:<<\s*\w+\s*>>\s*)+/;

/** The database link in a type: `orders@archive%ROWTYPE`. */
const linkInType = /@[\w#$.]+(?=\s*%\s*(?:row)?type\b)/gi;

const blank = (text: string): string => text.replaceAll(/[^\n]/g, " ");

/** Keeps only the longest branch of each `$IF`. The compiler also reads just one, and all of them together aren't valid. */
function withOneBranch(text: string): string {
    const open: { start: number; branches: Span[] }[] = [];
    const omitted: Span[] = [];
    for (const { key, start, end } of /\$(?:if|error)\b/i.test(text) ? wordsIn(text, "oracle") : []) {
        const branches = open.at(-1)?.branches;
        if (/^\$(?:IF|ERROR)$/.test(key)) {
            open.push({ start, branches: [] });
        } else if (branches && /^\$(?:ELSE|ELSIF|END|THEN)$/.test(key)) {
            const last = branches.at(-1);
            if (last && last.end < 0) {
                last.end = start;
            }
            if (key === "$THEN" || key === "$ELSE") {
                branches.push({ start: end, end: -1 });
            } else if (key === "$END") {
                const [kept = { start: end, end }] = branches.toSorted((one, other) => other.end - other.start - (one.end - one.start));
                omitted.push({ start: open.pop()!.start, end: kept.start }, { start: kept.end, end });
            }
        }
    }
    let result = "";
    let at = 0;
    for (const { start, end } of omitted.toSorted((one, other) => one.start - other.start)) {
        result += text.slice(at, Math.max(at, start)) + blank(text.slice(Math.max(at, start), Math.max(at, end)));
        at = Math.max(at, end);
    }
    return result + text.slice(at);
}

/** Returns an Oracle text up to the line where SQL*Plus stops reading, or to where another language begins. */
function listenedTo(script: string): string {
    const head = beforeJava.exec(script)?.[0];
    if (head) {
        return head.padEnd(script.length);
    }
    const known = script.replace(firstLabels, (labels) => " ".repeat(labels.length)).replace(linkInType, (link) => " ".repeat(link.length));
    const text = withOneBranch(known);
    let signs: Set<number> | undefined;
    for (const { index, 0: line } of text.matchAll(endOfBuffer)) {
        signs ??= new Set(wordsIn(text, "oracle").flatMap(({ start, kind }) => (kind === "sign" ? start : [])));
        if (signs.has(index + line.indexOf("."))) {
            return text.slice(0, index).padEnd(text.length);
        }
    }
    return text;
}

const namePart = String.raw`(?:\[[^\]\n]{1,128}\]|"[^"\n]{1,128}"|[\w@#$.\u0080-\uFFFF])`;
/** The number of a procedure that shares its name with others: `EXEC p;2`. */
const procedureNumber = new RegExp(String.raw`(\b(?:exec(?:ute)?(?:\s+@\w+\s*=)?|drop\s+proc(?:edure)?)\s+${namePart}+)(;\d+)(?!\w)`, "gi");
/** The schemas of a typed XML column: `xml(CONTENT dbo.Resume)`. The grammar only knows them in a DECLARE. */
const xmlSchemas = new RegExp(
    String.raw`(\bxml|\[xml\])(?<!\bdeclare\s{1,9}@\w{1,128}\s{1,9}(?:as\s{1,9})?\[?xml\]?)(\s*\(\s*(?:(?:content|document)\s+)?${namePart}+\s*\))`,
    "gi",
);
/** A name may leave out its first parts and the schema: `..Orders`, `Shop..Orders`. */
const omittedParts = /(?:(?<=[\w\]"\u0080-\uFFFF]\.)\.+|(?<=[\s,(])\.{2,})(?=[\w#["\u0080-\uFFFF])/g;
const currency = /\p{Sc}(?=[-+]?\.?\d)/gu;

/** Replaces code that the T-SQL grammar doesn't support by supported code of the same length. */
const knownTSql = (text: string): string => {
    const known = text
        .replace(procedureNumber, (_, call: string, number: string) => call + " ".repeat(number.length))
        .replace(xmlSchemas, (_, type: string, schemas: string) => type + " ".repeat(schemas.length));
    // Few texts have two dots, and looking for the full pattern takes long.
    const named = known.includes("..") ? known.replace(omittedParts, (dots) => " ".repeat(dots.length)) : known;
    return named.replace(currency, "$").replaceAll("||=", " +=");
};

/** In the scripts of PostgreSQL's extensions, `@extschema@` is the schema that the extension is created in. */
const withSchemas = (text: string): string => text.replaceAll(/@extschema(?::\w+)?@/g, (name) => "x".padEnd(name.length, "_"));

const readable: Partial<Record<EngineId, (text: string) => string>> = { oracle: listenedTo, mssql: knownTSql, pgsql: withSchemas };

export function parserText(script: string, engine: EngineId, statement: Statement, closing: string): ParserText {
    const parts = consoleParts(script, engine, statement);
    let text = "";
    let at = statement.start;
    for (const { start, end, variable } of parts) {
        text += script.slice(at, start) + (variable ? standIn(variable) : " ".repeat(end - start));
        at = end;
    }
    const variables = parts
        .filter(({ variable }) => variable)
        .map(({ start, end }) => ({ start: start - statement.start, end: end - statement.start }));
    text += script.slice(at, statement.end);
    const read = readable[engine]?.(text) ?? text;
    return { text: read, closing, variables, isPartial: engine === "oracle" && /\$if\b/i.test(text) };
}
