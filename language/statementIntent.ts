import { ParserRuleContext, type ParseTree } from "antlr4ng";
import { dialects, type DialectId } from "../grammars/dialects.ts";
import type { EngineId } from "./engines.ts";
import { piecesOf, wordsIn, type Word } from "./reader/index.ts";

/** What a text will do, as far as it can be told without the server. */
export interface StatementIntent {
    /** It is one statement, and that only reads. Functions that it calls may still do anything. */
    isQuery: boolean;
    /** The functions that it calls, in capitals, where they may do more than the server can refuse: see `unheldFunctions`. */
    calls?: string[];
    /** It takes something away for good. */
    destroys?: boolean;
    /** Counts the rows that a plain UPDATE or DELETE would touch. */
    countQuery?: string;
}

interface QueryForm {
    dialect: DialectId;
    /** The rules of statements that read. */
    queries: RegExp;
}

/** Of SQLite's statements the driver itself tells which ones read. */
const forms: Record<Exclude<EngineId, "sqlite">, QueryForm> = {
    mssql: { dialect: "tsql", queries: /^select_statement_standalone$/ },
    oracle: { dialect: "plsql", queries: /^select_statement$/ },
    pgsql: { dialect: "plpgsql", queries: /^(?:selectstmt|variableshowstmt|explainstmt)$/ },
    mysql: { dialect: "mysql", queries: /^(?:selectStatement|show\w+Statement|explainStatement|describeStatement)$/ },
};

/**
 * Words that no mere reading has, wherever they stand: into a table or a file, changes in a WITH, plans that really run, programs
 * in a WITH, locks that keep others out.
 */
const changing = new Set(
    "INTO INSERT UPDATE DELETE MERGE ANALYZE ANALYSE EXEC EXECUTE CALL PROCEDURE BEGIN TABLOCKX XLOCK UPDLOCK".split(" "),
);

/** Functions that reach beyond their own transaction: other sessions, other servers, files, settings, sequences, texts that they run. */
const reachingOut =
    /^(?:DBLINK\w*|LO_\w+|LOWRITE|SET_CONFIG|QUERY_TO_XML\w*|TS_STAT|TS_REWRITE|CROSSTAB\w*|CONNECTBY|XPATH_TABLE|NEXTVAL|SETVAL|LOAD_FILE|GET_LOCK|SYS_EXEC|SYS_EVAL|OPENQUERY|OPENROWSET|OPENDATASOURCE|XP_\w+|UTL_\w+|DBMS_\w+|APEX_\w+|OWA_\w+|\w*URITYPE|URIFACTORY|LOAD_EXTENSION|WRITEFILE|EDIT)$/;

/** PostgreSQL's own functions end sessions, read files and stop replicas. Only these are known to do no such thing. */
const quietOfPostgres =
    /^PG_(?:GET_\w+|STAT_GET_\w+|IS_\w+|HAS_\w+|\w+_IS_\w+|\w*SIZE\w*|PARTITION_\w+|TYPEOF|SLEEP|BACKEND_PID|BLOCKING_PIDS|COLLATION_FOR|DESCRIBE_OBJECT|ENCODING_TO_CHAR|OPTIONS_TO_TABLE|POSTMASTER_START_TIME|CURRENT_WAL_LSN|WAL_LSN_DIFF|LAST_\w+|SEQUENCE_LAST_VALUE)$/;

/** Pragmas whose argument is what they tell about. With any other it is a setting, which may lock the file. */
const asksPragma = /_(?:INFO|XINFO|LIST|CHECK)$/;
/** Those that do something without an argument. */
const workingPragma = /^(?:WAL_CHECKPOINT|OPTIMIZE|INCREMENTAL_VACUUM)$/;
/** What SQLite's mere queries begin with. */
const beginsQuery = /^(?:SELECT|WITH|VALUES|PRAGMA|EXPLAIN)$/;

function isQuietWord({ kind, key, content }: Word, at: number, words: readonly Word[]): boolean {
    const next = words[at + 1]?.key;
    return (
        kind === "string"
        || !(
            reachingOut.test(content)
            // "show create procedure"
            || (kind === "word" && changing.has(key) && !(key === "PROCEDURE" && words[0]!.key === "SHOW"))
            || (next === "(" && content.startsWith("PG_") && !quietOfPostgres.test(content))
            || (key === "NEXT" && next === "VALUE")
            // Whoever wants to change these rows waits for as long as the query takes.
            || (key === "SHARE" && /^(?:FOR|IN|KEY)$/.test(words[at - 1]?.key ?? ""))
            || (words[0]!.key === "PRAGMA"
                && (workingPragma.test(content) || ((next === "=" || next === "(") && !asksPragma.test(content))))
        )
    );
}

/** Whether names may lead to another server, where another login counts. */
function leavesServer(words: readonly Word[], engine: EngineId): boolean {
    if (engine === "oracle") {
        return words.some(({ kind, content }) => kind !== "string" && content.includes("@"));
    }
    const shape = words.map(({ kind, key }) => (key === "." ? "." : kind === "word" || kind === "name" ? "n" : " ")).join("");
    return engine === "mssql" && /(?:n?\.){3}/.test(shape);
}

/**
 * Where a server's settings decide what a text says: whether a backslash keeps a string open, and names that are written in codes.
 */
const isAmbiguous = (text: string, engine: EngineId): boolean => (engine === "mysql" || engine === "pgsql") && /\\['"]|\bU&"/i.test(text);

/** The rule of the only statement below a script's root. */
function isOnlyOne(tree: ParseTree, ruleNames: readonly string[], wanted: RegExp): boolean {
    let node = tree;
    while (node instanceof ParserRuleContext) {
        if (wanted.test(ruleNames[node.ruleIndex]!)) {
            return true;
        }
        const below: ParseTree[] = node.children.filter((child) => child instanceof ParserRuleContext && child.getText() !== "");
        if (below.length !== 1) {
            return false;
        }
        node = below[0]!;
    }
    return false;
}

/** What looks like a comment and runs all the same, on servers from some version on. */
const runsComments = (text: string, engine: EngineId): boolean => engine === "mysql" && /\/\*M?!/.test(text);

/** Their places among a statement's own words decide whether its rows can be counted so simply. */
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
    return `select count(*) from ${text.slice(target.end, targetEnd).trim()}${where ? ` ${text.slice(where.start)}` : ""}`;
}

/** It runs before anybody is asked, with the conditions of a text that nobody has allowed yet. */
async function safeCountQuery(text: string, words: readonly Word[], engine: EngineId): Promise<string | undefined> {
    const query = countQueryOf(text, words);
    return query !== undefined && (await intentOf(query, engine)).isQuery ? query : undefined;
}

const callsIn = (words: readonly Word[]): string[] => [
    ...new Set(
        words.flatMap(({ kind, content }, at) => (kind !== "string" && kind !== "sign" && words[at + 1]?.key === "(" ? [content] : [])),
    ),
];

const destroying = /^(?:DROP|DELETE|TRUNCATE)$/;

/** Loads the dialect's parser. */
export async function intentOf(text: string, engine: EngineId): Promise<StatementIntent> {
    const intent = await readingOf(text, engine);
    return intent.isQuery
        ? intent
        : { ...intent, destroys: wordsIn(text, engine).some(({ kind, key }) => kind === "word" && destroying.test(key)) };
}

async function readingOf(text: string, engine: EngineId): Promise<StatementIntent> {
    const pieces = piecesOf(text, engine);
    const [piece] = pieces;
    if (pieces.length !== 1 || piece!.kind !== "statement" || piece!.times !== 1 || piece!.commands || piece!.rows) {
        return { isQuery: false };
    }
    const statement = text.slice(piece!.start, piece!.end);
    const words = wordsIn(statement, engine);
    const isQuiet =
        !runsComments(statement, engine) && !isAmbiguous(statement, engine) && !leavesServer(words, engine) && words.every(isQuietWord);
    const calls = engine === "pgsql" ? callsIn(words) : undefined;
    if (engine === "sqlite") {
        return { isQuery: isQuiet && beginsQuery.test(words[0]?.key ?? ""), countQuery: await safeCountQuery(statement, words, engine) };
    }
    const { dialect, queries } = forms[engine];
    const { parse, ruleNames } = await dialects[dialect]();
    const { tree, errors } = parse(engine === "mysql" ? `${statement};` : statement);
    if (errors.length > 0) {
        return { isQuery: false };
    }
    return isQuiet && isOnlyOne(tree, ruleNames, queries)
        ? { isQuery: true, calls }
        : { isQuery: false, calls, countQuery: await safeCountQuery(statement, words, engine) };
}
