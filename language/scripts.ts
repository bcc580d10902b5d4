import { Token } from "antlr4ng";
import type { ParsedScript, ScriptError } from "../grammars/common/parse.ts";
import { dialects, type Dialect, type DialectId } from "../grammars/dialects.ts";
import { loadTSqlParser } from "./loadTSqlParser.ts";
import { withoutDelimiters } from "./mysqlDelimiters.ts";
import { StatementScript, type Reading } from "./statementScript.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** A script at one moment. */
export interface Script {
    /** All syntax errors. Pauses now and then, since a whole script may take long. */
    errors(): Generator<undefined, ScriptError[]>;
    /** What is in scope at an offset; only T-SQL knows. */
    declarationsAt?(offset: number): ScopedDeclarations;
}

/** Makes a script of a text; what it was before the last change saves work. */
export type MakeScript = (text: string, before?: Script) => Script;

/**
 * Whether the last statement may go on behind the text: it lacks its semicolon, or the slash behind that. What follows a
 * `COPY ... FROM STDIN;` are rows up to a line with `\.`, unless they are here already.
 */
function isOpen(text: string, { tokens, offsetOf }: ParsedScript): boolean {
    const visible = tokens.getTokens().filter(({ channel, type }) => channel === 0 && type !== Token.EOF);
    const end = visible.findLastIndex((token) => token.text === ";");
    if (end < 0 || visible.slice(end + 1).some((token) => token.text !== "/")) {
        return true;
    }
    const [first, ...others] = visible.slice(visible.slice(0, end).findLastIndex((token) => token.text === ";") + 1, end);
    const takesRows = /^copy$/i.test(first?.text ?? "") && others.some((token) => /^stdin$/i.test(token.text ?? ""));
    return takesRows && !/^\\\./m.test(text.slice(offsetOf(visible[end]!.stop + 1)));
}

/** What a parser says of a text. */
export const readWith =
    ({ parse }: Dialect) =>
    (text: string): Reading => {
        const parsed = parse(text);
        return { errors: parsed.errors, isOpen: isOpen(text, parsed) };
    };

/** The parser asks for a semicolon behind the last statement too, where people leave it out. */
const readMySQLWith =
    (dialect: Dialect) =>
    (text: string): Reading => {
        const reading = readWith(dialect)(text);
        const { errors } = reading.errors.some(({ start }) => start >= text.length) ? dialect.parse(`${text}\n;`) : reading;
        return errors.some(({ start }) => start >= text.length) ? reading : { ...reading, errors };
    };

async function statementScripts(dialect: Promise<Dialect>, read = readWith, prepare = (text: string): string => text): Promise<MakeScript> {
    const readText = read(await dialect);
    return (text, before) => new StatementScript(prepare(text), readText, before as StatementScript);
}

/** How scripts of each dialect are made. Its parser, some megabytes of code, is loaded for the first one. */
export const scriptMakers: Record<DialectId, () => Promise<MakeScript>> = {
    async tsql() {
        const { TSqlScript } = await loadTSqlParser();
        return (text, before) => new TSqlScript(text, before as InstanceType<typeof TSqlScript>);
    },
    plsql: () => statementScripts(dialects.plsql()),
    plpgsql: () => statementScripts(dialects.plpgsql()),
    mysql: () => statementScripts(dialects.mysql(), readMySQLWith, withoutDelimiters),
};
