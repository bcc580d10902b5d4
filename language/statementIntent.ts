import { ParserRuleContext, type ParseTree } from "antlr4ng";
import { dialects, type DialectId } from "../grammars/dialects.ts";
import type { EngineId } from "./engines.ts";
import { piecesOf, wordsIn, type Word } from "./reader/index.ts";

/** What a text will do, as far as it can be told without the server. */
export interface StatementIntent {
    /** It is one statement, and that only reads. Functions that it calls may still do anything. */
    isQuery: boolean;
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

/** Words that no mere reading has, wherever they stand: into a table or a file, changes in a WITH, plans that really run, locks. */
const changing = new Set(["INTO", "INSERT", "UPDATE", "DELETE", "MERGE", "ANALYZE", "ANALYSE", "EXEC", "EXECUTE", "CALL", "PROCEDURE"]);

/** Functions that reach beyond their own transaction: other sessions, other servers, files, settings. */
const reachingOut =
    /^(?:DBLINK\w*|LO_(?:IMPORT|EXPORT|UNLINK)|PG_(?:TERMINATE_BACKEND|CANCEL_BACKEND|RELOAD_CONF|ROTATE_LOGFILE|READ_\w+|LS_\w+|STAT_FILE|FILE_\w+|PROMOTE|SWITCH_WAL|CREATE_\w+|DROP_\w+|NOTIFY|ADVISORY_\w+|TRY_ADVISORY_\w+|LOGICAL_\w+|REPLICATION_\w+|STAT_RESET\w*)|SET_CONFIG|QUERY_TO_XML\w*|LOAD_FILE|GET_LOCK|SYS_EXEC|SYS_EVAL|OPENQUERY|OPENROWSET|OPENDATASOURCE|XP_\w+|UTL_\w+|DBMS_\w+|HTTPURITYPE|LOAD_EXTENSION|WRITEFILE|EDIT)$/;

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

/** Loads the dialect's parser. */
export async function intentOf(text: string, engine: EngineId): Promise<StatementIntent> {
    const pieces = piecesOf(text, engine);
    const [piece] = pieces;
    if (pieces.length !== 1 || piece!.kind !== "statement" || piece!.times !== 1 || piece!.commands || piece!.rows) {
        return { isQuery: false };
    }
    const statement = text.slice(piece!.start, piece!.end);
    const words = wordsIn(statement, engine);
    const isQuiet =
        !runsComments(statement, engine)
        && words.every(({ kind, key }) => kind === "string" || !(reachingOut.test(key) || (kind === "word" && changing.has(key))));
    if (engine === "sqlite") {
        return { isQuery: isQuiet, countQuery: countQueryOf(statement, words) };
    }
    const { dialect, queries } = forms[engine];
    const { parse, ruleNames } = await dialects[dialect]();
    const { tree, errors } = parse(engine === "mysql" ? `${statement};` : statement);
    if (errors.length > 0) {
        return { isQuery: false };
    }
    return isQuiet && isOnlyOne(tree, ruleNames, queries)
        ? { isQuery: true }
        : { isQuery: false, countQuery: countQueryOf(statement, words) };
}
