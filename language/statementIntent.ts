import { ParserRuleContext, type ParseTree } from "antlr4ng";
import { dialects, type DialectId } from "../grammars/dialects.ts";
import type { EngineId } from "./engines.ts";
import { namesIn, type NameInCode, type NamesInCode } from "./namesInCode.ts";
import { plainCode, tokensOf } from "./plainCode.ts";
import { piecesOf, statementStarts, wordsIn, type Word } from "./reader/index.ts";

/** A table that a statement changes, as far as the text shows. */
export interface ChangedTable {
    /** The schema, if there is one, and the name. */
    path: string[];
    deletes: boolean;
    /** Whether all tables that refer to it are emptied, too. */
    empties?: boolean;
}

/** What a text will do, as far as that is known without the server. */
export interface StatementIntent {
    /** The separate statements, as they are shown and sent. */
    statements: string[];
    /** Why none of it can be sent. */
    problem?: string;
    /**
     * The details needed to decide whether the text may run without asking. Only set for a single statement that looks like a plain query.
     */
    query?: QueryCode;
    /** Why it isn't certain what the text does, as a sentence. */
    doubt?: string;
    /** Whether it permanently deletes something. */
    destroys?: boolean;
    changes?: ChangedTable[];
    /** A query that counts the rows affected by a plain UPDATE or DELETE. */
    count?: QueryCode;
}

export interface QueryCode extends NamesInCode {
    statement: string;
    /** Whether the answer comes from the server's own lists and not from tables. */
    isShow?: boolean;
    /**
     * PostgreSQL's query with nulls in place of its strings. It has the same meaning, but the server calls none of the functions that read
     * such strings when it only analyzes the query.
     */
    understood?: string;
}

/** The first words of plain queries. */
const queryWords: Record<EngineId, RegExp> = {
    pgsql: /^(?:select|with|values|table|explain|show)$/,
    mysql: /^(?:select|with|values|table|explain|analyze|describe|desc|show)$/,
    sqlite: /^(?:select|with|values|explain|pragma)$/,
    mssql: /^(?:select|with|declare)$/,
    oracle: /^(?:select|with)$/,
};

/**
 * Words that no plain query contains anywhere: they write to a table or a file, change data in a WITH or after EXPLAIN, run the statement
 * of a plan, declare programs in a WITH, or lock others out.
 */
const changing = new Set(
    "into insert replace update delete create analyze analyse exec execute call begin procedure outfile dumpfile tablockx xlock updlock".split(
        " ",
    ),
);
/** Harmless as a function, such as `INSERT(...)`, after SHOW, or if a query is run to explain it. ANALYZE TABLE has another meaning. */
const isReading = (word: string, next: string | undefined, first: string): boolean =>
    (/^(?:insert|replace)$/.test(word) && next === "(")
    || (first === "show" && /^(?:procedure|create)$/.test(word))
    || (/^analy[sz]e$/.test(word) && (first === "explain" || (first === word && /^(?:select|with|format)$/i.test(next ?? ""))));

/**
 * Only Oracle's queries can contain programs, only MySQL's have a PROCEDURE, and only EXPLAIN runs a prepared statement. Elsewhere, these are
 * columns.
 */
const isColumn = (word: string, engine: EngineId, first: string): boolean =>
    engine !== "oracle"
    && (/^(?:begin|call)$/.test(word)
        || (word === "procedure" && engine !== "mysql")
        || (word === "execute" && engine !== "mssql" && first !== "explain"));

/** These change sequences, or lock rows for as long as the query runs. */
const twoWords = /\b(?:next value for|for share|key share|in share)\b/;

/** A statement's words in lower case, without strings, quoted names and names after a dot. */
interface Code {
    words: { text: string; next?: string }[];
    first: string;
}

function codeOf(statement: string, engine: EngineId): Code | undefined {
    const tokens = tokensOf(statement, engine)?.filter(({ kind }) => kind !== "gap" && kind !== "comment");
    // SQL Server's variables last only for one text, so they are part of the query.
    if (!tokens || (engine !== "mssql" && tokens.some(({ kind, text }) => kind === "sign" && text === ";"))) {
        return undefined;
    }
    const words = tokens.flatMap(({ kind, text }, at) =>
        kind === "word" && tokens[at - 1]?.text !== "." ? [{ text: text.toLowerCase(), next: tokens[at + 1]?.text }] : [],
    );
    return { words, first: words[0]?.text ?? "" };
}

function looksLikeQuery({ words, first }: Code, engine: EngineId): boolean {
    return (
        queryWords[engine].test(first)
        && !words.some(({ text, next }) => changing.has(text) && !isReading(text, next, first) && !isColumn(text, engine, first))
        && !twoWords.test(words.map(({ text }) => text).join(" "))
    );
}

/** Types that may appear before a string. */
const typeOfText =
    /^(?:date|time|timestamp|timestamptz|timetz|interval|json|jsonb|uuid|numeric|decimal|int|integer|bigint|smallint|real|text|varchar|char|bool|boolean|inet|cidr)$/;

/**
 * Returns PostgreSQL's query in a form that can be analyzed without running anything, and without its EXPLAIN. Each string is replaced by a
 * null, with the same type if one is named.
 */
function understoodOf(statement: string): string {
    const query = statement.replace(
        /^explain\s*(?:\((?!\s*(?:select|with|values|table|\())[^()]*\)\s*|(?:analy[sz]e\s+)?(?:verbose\s+)?)/i,
        "",
    );
    const made: string[] = [];
    /** The last two tokens that aren't white space, the later one first. */
    let [before, beforeThat] = ["", ""];
    for (const { kind, text } of tokensOf(query, "pgsql")!) {
        const isText = kind === "string" && !/^[bBxXnN]/.test(text) && !(before === "(" && beforeThat === "extract");
        if (isText && typeOfText.test(before) && beforeThat !== "." && beforeThat !== "time") {
            // Removes the type's name and the white space after it.
            made.splice(made.findLastIndex((own) => own.toLowerCase() === before));
            made.push(`(null::${before})`);
        } else {
            made.push(isText ? "(null::unknown)" : text);
        }
        if (kind !== "gap") {
            [before, beforeThat] = [text.toLowerCase(), before];
        }
    }
    return made.join("");
}

function queryCodeOf(statement: string, engine: EngineId): QueryCode | undefined {
    const code = codeOf(statement, engine);
    const names = code && looksLikeQuery(code, engine) ? namesIn(statement, engine) : undefined;
    if (!names) {
        return undefined;
    }
    return {
        ...names,
        statement,
        ...(code!.first === "show" && { isShow: true }),
        ...(engine === "pgsql" && code!.first !== "show" && { understood: understoodOf(statement) }),
    };
}

interface QueryForm {
    dialect: DialectId;
    /** The grammar rule for statements that only read. */
    query: string;
}

/** Engines on which a text without any separator may contain two statements. */
const parsed: Partial<Record<EngineId, QueryForm>> = {
    mssql: { dialect: "tsql", query: "select_statement_standalone" },
    oracle: { dialect: "plsql", query: "select_statement" },
};

/** Functions that reach outside the query: other servers, files, programs. A path to a file may name another machine. */
const reachingOut =
    /^(?:openquery|openrowset|opendatasource|xp_\w+|fn_(?:xe_file|trace_gettable|get_audit_file|dump_dblog)\w*|dm_os_(?:file_exists|enumerate)\w*|utl_\w+|dbms_(?!(?:lob|metadata|random|xplan)$)\w+|apex_\w+|owa_\w+|\w*uritype|urifactory|nextval)$/i;

/** Whether names may refer to another server, where another login applies. */
const leavesServer = ({ names, operators }: NamesInCode, engine: EngineId): boolean =>
    engine === "oracle" ? operators.some((own) => own.includes("@")) : names.some(({ path }) => path.length > 3);

/** Whether this only declares variables of SQL Server, or gives one a value. */
const isAboutVariables = (tree: ParseTree, ruleNames: readonly string[]): boolean =>
    isOnlyOne(tree, ruleNames, "declare_statement") || /^set@(?!@)/i.test(tree.getText());

/** Whether the only statement in the tree, apart from those about variables before it, has the wanted rule. */
function isOnlyOne(tree: ParseTree, ruleNames: readonly string[], wanted: string): boolean {
    let node = tree;
    while (node instanceof ParserRuleContext) {
        if (ruleNames[node.ruleIndex] === wanted) {
            return true;
        }
        const below: ParseTree[] = node.children.filter((child) => child instanceof ParserRuleContext && child.getText() !== "");
        const last = below.pop();
        if (!last || !below.every((one) => isAboutVariables(one, ruleNames))) {
            return false;
        }
        node = last;
    }
    return false;
}

const value = String.raw`(?:N?''|@\w+)`;
/** Parts of SQL Server's queries that the grammar doesn't know, and what may take their place. */
const unknownParts: readonly [RegExp, string][] = [
    [
        RegExp(
            String.raw` for system_time (?:all\b|as of ${value}|from ${value} to ${value}|between ${value} and ${value}|contained in ?\(${value}, ?${value}\))`,
            "gi",
        ),
        "",
    ],
    [/ tablesample (?:system )?\([\d.]+(?: percent| rows)?\)(?: repeatable ?\(\d+\))?/gi, ""],
    [/ is (?:not )?distinct from /gi, " = "],
    [/ (?:ignore|respect) nulls over\b/gi, " over"],
    [/\{(?:d|t|ts) ''\}/gi, "''"],
    [/\b(?:geography|geometry|hierarchyid)::/gi, ""],
    [/\)\.(?=(?:ST\w+|Lat|Long|ToString)\b)/g, ") + "],
];

/** Returns a text with the same statements that the grammar knows better. Nothing within quotes can be taken for code. */
function knownText(statement: string): string {
    const own = { string: "''", name: "[name]", gap: " " } as const;
    const text = tokensOf(statement, "mssql")!
        .map((token) => own[token.kind as keyof typeof own] ?? token.text)
        .join("");
    return unknownParts.reduce((made, [part, instead]) => made.replaceAll(part, instead), text);
}

/** Returns why a text that looks like a query may be something else, as a sentence. */
async function doubtAbout(code: QueryCode, engine: EngineId): Promise<string | undefined> {
    const form = parsed[engine];
    if (!form) {
        return undefined;
    }
    if (leavesServer(code, engine) || code.names.some(({ path }) => path.some((name) => reachingOut.test(name)))) {
        return "It may use other servers, files or programs.";
    }
    const { parse, ruleNames } = await dialects[form.dialect]();
    const { tree, errors } = parse(engine === "mssql" ? knownText(code.statement) : code.statement);
    return errors.length === 0 && isOnlyOne(tree, ruleNames, form.query)
        ? undefined
        : "Pelquin doesn't know everything in this text, so it may do more than read.";
}

/** If one of these words is at the statement's top level, its rows can't be counted in this simple way. */
const others = new Set(["FROM", "JOIN", "USING", "ORDER", "LIMIT", "RETURNING", "OUTPUT", "TOP", "OPTION", "WITH", "CURRENT", "PARTITION"]);

function countQueryOf(text: string, words: readonly Word[]): string | undefined {
    const own = words.filter(({ kind, depth }) => kind === "word" && depth === 0);
    const [first, second] = own;
    const isDelete = first?.key === "DELETE" && second?.key === "FROM";
    const target = isDelete ? second : first?.key === "UPDATE" ? first : undefined;
    const where = own.find(({ key }) => key === "WHERE");
    const targetEnd = isDelete ? (where?.start ?? text.length) : own.find(({ key }) => key === "SET")?.start;
    const isPlain = own.slice(isDelete ? 2 : 1).every(({ key }) => !others.has(key));
    const hasSeveral = words.some(({ key, depth, start }) => key === "," && depth === 0 && start < (targetEnd ?? 0));
    if (!target || targetEnd === undefined || !isPlain || hasSeveral) {
        return undefined;
    }
    return `select count(*) from ${text.slice(target.end, targetEnd).trim()}${where ? `\n${text.slice(where.start)}` : ""}`;
}

/** The count runs before the user is asked, with conditions from a text that nobody has allowed yet, so it must be a plain query, too. */
async function countOf(text: string, engine: EngineId): Promise<StatementIntent["count"]> {
    const statement = countQueryOf(text, wordsIn(text, engine));
    const query = statement === undefined ? undefined : queryCodeOf(statement, engine);
    return query && (await doubtAbout(query, engine)) === undefined ? query : undefined;
}

const destroying = /^(?:drop|delete|truncate)$/;

/** After these words, the next one is part of another statement: FOR UPDATE, ON DELETE, WHEN MATCHED THEN DELETE. */
const withinOthers = /^(?:for|key|on|do|then|or|before|after)$/;
/** Words that may come between a statement's first word and its table. */
const beforeTable =
    /^(?:from|into|only|table|low_priority|high_priority|delayed|quick|ignore|top|percent|or|abort|fail|replace|rollback|\d.*)$/;

/** Returns the tables that INSERT, UPDATE, DELETE and similar statements change. */
function changedTables(statement: string, engine: EngineId): ChangedTable[] {
    const names: readonly NameInCode[] = namesIn(statement, engine)?.names ?? [];
    const wordAt = (at: number): string => (names[at]?.isQuoted === false ? names[at].path.join(".").toLowerCase() : "");
    /** "delete o from orders o" names the table later. */
    const behindAlias = (alias: number): string[] => {
        const { path } = names[alias]!;
        const isAlias = (at: number): boolean => names[at]!.path.length === 1 && names[at]!.path[0] === path[0];
        for (let at = alias + 2; path.length === 1 && at < names.length; at++) {
            const table = names[wordAt(at - 1) === "as" ? at - 2 : at - 1]!;
            if (isAlias(at) && /^(?:from|join|,)$/.test(table.behind ?? "")) {
                return table.path;
            }
        }
        // "with old as (select * from orders) delete old". Elsewhere, that would delete from a table called old.
        const query = names.findIndex(
            ({ path: own, behind = "", call }, at) =>
                own.join(".").toLowerCase() === path.join(".").toLowerCase()
                && /^(?:with|,)$/.test(behind)
                && (call || wordAt(at + 1) === "as"),
        );
        const isNamed = engine === "mssql" && query >= 0 && query < alias;
        return (isNamed && names.slice(query).find(({ behind }) => behind === "from")?.path) || path;
    };
    return names.flatMap(({ call, behind = "" }, at) => {
        const verb = wordAt(at);
        const isChange = /^(?:insert|update|delete|merge|replace)$/.test(verb) || (verb === "truncate" && engine === "pgsql");
        if (!isChange || call || withinOthers.test(behind)) {
            return [];
        }
        let first = at + 1;
        while (beforeTable.test(wordAt(first))) {
            first++;
        }
        const found: ChangedTable[] = [];
        for (
            let next = first;
            names[next] && !/^(?:set|where)$/.test(wordAt(next)) && (next === first || names[next]!.behind === ",");
            next++
        ) {
            const empties = verb === "truncate" && wordAt(names.length - 1) === "cascade";
            // REPLACE deletes the old row, and with it the rows that depend on it.
            const deletes = verb === "delete" || verb === "replace" || empties;
            found.push({ path: behindAlias(next), deletes, ...(empties && { empties }) });
        }
        return found;
    });
}

/** Commands that only split a script. */
const cuts = /^(?:go|delimiter|\/)$/i;

/** Statements that the server stores with their comments: routines, triggers, views. */
const keepsText = /(?:^|;)\s*(?:create|alter)\b/i;

function statementsOf(text: string, engine: EngineId): Pick<StatementIntent, "statements" | "problem"> {
    const statements: string[] = [];
    for (const piece of piecesOf(text, engine)) {
        const own = text.slice(piece.start, piece.end);
        const isPlain =
            piece.kind === "command"
                ? cuts.test(piece.name)
                : piece.times === 1 && !piece.rows && !piece.commands && (!piece.endedBy || cuts.test(piece.endedBy.name));
        if (!isPlain) {
            return { statements, problem: `"${own.slice(0, 60)}" is for a console, not for the server. Send plain statements.` };
        }
        if (piece.kind === "statement") {
            statements.push(own);
        }
    }
    return { statements, problem: statements.length === 0 ? "This text contains no statement." : undefined };
}

/** SQL Server's statements need no separator. Each one gets its own line here, so that a second one isn't overlooked. */
function onOwnLines(batch: string): string {
    const starts = statementStarts(batch, { start: 0, end: batch.length }).filter((start) => start > 0);
    return [0, ...starts]
        .map((start, at, all) => batch.slice(start, all[at + 1]))
        .map((part, at, all) => (at < all.length - 1 ? part.replace(/[ \n]*$/, "\n") : part))
        .join("");
}

/** Loads the dialect's parser if it is needed. */
export async function intentOf(text: string, engine: EngineId): Promise<StatementIntent> {
    const plain = plainCode(text, engine);
    // PostgreSQL stores the parsed form, and the texts of routines are strings there.
    const sent = plain === undefined || (engine !== "pgsql" && keepsText.test(plain)) ? text : plain;
    const { statements: cut, problem } = statementsOf(sent, engine);
    const statements = engine === "mssql" && sent === plain ? cut.map(onOwnLines) : cut;
    // A batch of SQL Server keeps the semicolons around its statement, as in ";with x as (...) select * from x;".
    const only = statements.length === 1 ? statements[0]!.replaceAll(/^[\s;]+|[\s;]+$/g, "") : undefined;
    if (problem !== undefined || plain === undefined) {
        const doubt = "A server may read this text differently than Pelquin does, so it may do anything.";
        return { statements, problem, doubt, destroys: /\b(?:drop|delete|truncate)\b/i.test(text) };
    }
    const query = only === undefined ? undefined : queryCodeOf(only, engine);
    const doubt = query && (await doubtAbout(query, engine));
    if (query && doubt === undefined) {
        return { statements, query };
    }
    const destroys = tokensOf(plain, engine)!.some(({ kind, text: own }) => kind === "word" && destroying.test(own.toLowerCase()));
    return {
        statements,
        doubt,
        destroys,
        changes: statements.flatMap((statement) => changedTables(statement, engine)),
        count: only === undefined ? undefined : await countOf(only, engine),
    };
}
