import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";
import type { Column } from "./queryNames.ts";

/** Window functions. A query that has one often has others. */
const ofWindows = /^(?:CUME_DIST|DENSE_RANK|FIRST_VALUE|LAG|LAST_VALUE|LEAD|NTILE|PERCENT_RANK|RANK|ROW_NUMBER)$/;

/** Functions that return one value for each group of rows. */
export const ofGroups = /^(?:AVG|COUNT|MAX|MIN|SUM|\w+_?AGG|GROUP_CONCAT)$/;

/** Functions that return one of the values themselves, which may be dates or texts. */
const ofLimits = /^(?:MAX|MIN)$/;

/** Statistical functions. They are rare, except beside other functions of groups. */
const ofStatistics = /^(?:MEDIAN|PERCENTILE_CONT|RATIO_TO_REPORT|STDDEV|STDEV|VAR|VARIANCE)$/;

/** Functions over several rows. */
export const ofRows = new RegExp(`${ofWindows.source}|${ofGroups.source}`);

/** Functions that return or process strings. */
const ofTexts =
    /^(?:CASE|CAST|COALESCE|CONCAT(?:_WS)?|CONVERT|FORMAT|IIF|INITCAP|ISNULL|LEFT|LOWER|LPAD|L?TRIM|NVL|QUOTENAME|QUOTE_\w+|REGEXP_REPLACE|REGEXP_SUBSTR|REPEAT|REPLACE|REPLICATE|RIGHT|RPAD|RTRIM|SPACE|STR|STUFF|SUBSTR|SUBSTRING|TO_CHAR|TO_CLOB|TRANSLATE|UPPER|(?:DB|OBJECT|SCHEMA|USER)_NAME|SUSER_S?NAME|ERROR_MESSAGE)$/;

/** Functions that are mostly used to put a sign between strings. */
const ofSigns = /^(?:CHR|N?CHAR)$/;

/** Functions that return or process dates. */
const ofDates =
    /^(?:ADD_MONTHS|CURDATE|DATE|DATE_ADD|DATE_SUB|DATE_TRUNC|DATEADD|DATEFROMPARTS|EOMONTH|GETDATE|GETUTCDATE|LAST_DAY|NOW|STR_TO_DATE|SYSDATE|SYSDATETIME|SYSTIMESTAMP|SYSUTCDATETIME|TO_DATE|TO_TIMESTAMP|TRUNC|(?:CLOCK|STATEMENT|UTC)_TIMESTAMP|CURRENT_(?:DATE|TIME|TIMESTAMP))$/;

/** Functions that return numbers. */
const ofNumbers = /^(?:ABS|CEIL|CEILING|FLOOR|MOD|ROUND|ROW_COUNT|TO_NUMBER|TRUNC)$/;

/** Functions that find a place in a string or measure it. */
const ofPlaces = /^(?:CHARINDEX|CHAR_LENGTH|INSTR|LEN|LENGTH|LOCATE|PATINDEX|POSITION|REGEXP_INSTR|STRPOS)$/;

/** These are seldom selected by themselves. */
const ofSearches = /^(?:CHARINDEX|PATINDEX)$/;

/** Functions that identify a row. */
const ofKeys = /^(?:CURRVAL|IDENT_CURRENT|LAST_INSERT_ID|LASTVAL|LAST_INSERT_ROWID|NEXTVAL|SCOPE_IDENTITY)$/;

/** Functions that explain what is in the server's own tables. */
const ofCatalogs =
    /^(?:(?:COL|DB|FILE|INDEX|OBJECT|OBJECT_SCHEMA|SCHEMA|TYPE|USER)_NAME|DATABASEPROPERTYEX|FORMAT_TYPE|OBJECTPROPERTY|(?:COL|OBJ)_DESCRIPTION|PG_(?:GET|SIZE|TABLE|TOTAL)_\w+)$/;

/** Functions that find the server's own objects. */
const ofIdentities = /^(?:(?:DB|INDEX|OBJECT|SCHEMA|TYPE)_ID|(?:DATABASE|OBJECT|SERVER)PROPERTY(?:EX)?)$/;

/** Functions that name the schema in use, which is the database in MySQL. */
const ofSchemas = /^(?:CURRENT_SCHEMA|DATABASE|SCHEMA(?:_NAME)?|USER)$/;

const ofDatabases = /^(?:CURRENT_DATABASE|DATABASE|DB_NAME)$/;

const ofSessions = /^(?:CONNECTION_ID|PG_BACKEND_PID)$/;

/** Functions that calculate. A formula that has one often has others. */
const ofFormulas = /^(?:A?COS|A?SIN|A?TAN|ATAN2|ATN2|DEGREES|EXP|LN|LOG|LOG10|PI|POW|POWER|RADIANS|SQRT|SQUARE)$/;

/** Functions that name the user. */
const ofUsers = /^(?:CURRENT_USER|ORIGINAL_LOGIN|SESSION_USER|SUSER_S?NAME|SYS_CONTEXT|SYSTEM_USER|USER)$/;

const takesDates =
    /^(?:ADD_MONTHS|AGE|DATE_ADD|DATE_FORMAT|DATE_SUB|DATEADD|DATEDIFF|DATENAME|DATEPART|DAY|EOMONTH|EXTRACT|LAST_DAY|MONTH|MONTHS_BETWEEN|TIMESTAMPDIFF|YEAR)$/;
const takesTexts =
    /^(?:CHARINDEX|CHAR_LENGTH|HASHBYTES|INITCAP|INSTR|LEFT|LEN|LENGTH|LOWER|LPAD|LTRIM|MD5|PATINDEX|QUOTENAME|REPLACE|REVERSE|RIGHT|RPAD|RTRIM|SHA1|SHA2|SPLIT_PART|STRPOS|STUFF|SUBSTR|SUBSTRING|TRIM|UPPER)$/;
const takesSigns = /^(?:LISTAGG|REPLACE|STRING_AGG)$/;
const takesPlaces = /^(?:LEFT|LPAD|REPEAT|REPLICATE|RIGHT|RPAD|STUFF|SUBSTR|SUBSTRING)$/;
/** These return their first argument, or another one of the same type. */
const takesAlternatives = /^(?:COALESCE|IFNULL|ISNULL|NVL)$/;

/** These tell something about the session or the server, which is the same for all rows. */
const ofServer =
    /^(?:APP_NAME|CONNECTION_ID|ERROR_\w+|HOST_NAME|ORIGINAL_LOGIN|PG_BACKEND_PID|SCOPE_IDENTITY|SERVERPROPERTY|VERSION|XACT_STATE)$/;
/** Without an argument, these do the same. */
const mayBeOfServer = /^(?:CURRENT_(?:DATABASE|SCHEMA|USER)|DATABASE|DB_ID|DB_NAME|SUSER_S?NAME|USER|USER_NAME)$/;
const judgesRows = /^(?:GROUP|ORDER|WHERE)$/;

/** In SQL Server and Oracle, only a condition begins with one of these. The others have boolean values. */
const ofConditions = /^(?:EXISTS|NOT|REGEXP_LIKE)$/;
const beginsCondition = /^(?:!|AND|CHECK|ELSEIF|ELSIF|HAVING|IF|NOT|ON|OR|WHEN|WHERE|WHILE)$/;

/** Functions whose results are compared with something. */
const ofComparisons =
    /^(?:ABS|CAST|CHARINDEX|CHAR_LENGTH|COALESCE|CONVERT|CURRENT_SETTING|DATE|DATEDIFF|DATEPART|DATE_FORMAT|EXTRACT|IFNULL|INSTR|ISNULL|LEFT|LEN|LENGTH|LEVEL|LOCATE|LOWER|MONTH|NVL|PATINDEX|POSITION|ROWNUM|ROW_COUNT|STRPOS|SUBSTR|SUBSTRING|TO_CHAR|TRUNC|UPPER|YEAR)$/;

const ofTruth = /^(?:TRUE|FALSE)$/;

/** These only have a value in a query. */
const ofQueries = /^(?:LEVEL|ROWID|ROWNUM)$/;

/** PL/SQL has these, but its queries don't. */
const ofHandlers = /^(?:SQLCODE|SQLERRM|TRUE|FALSE)$/;

/** A word before a parenthesis that isn't the name of a function. */
const noCaller =
    /^(?:ALL|AND|ANY|AS|BY|CHECK|ELSE|ELSEIF|ELSIF|EXISTS|FROM|HAVING|IF|IN|JOIN|NOT|ON|OR|OVER|SELECT|SET|SOME|THEN|USING|VALUES|WHEN|WHERE|WHILE)$/;

const startsList = /^(?:[;(]|SELECT)$/;

/** The list around a position: the place of its opening parenthesis, and the start of each of its items. */
interface List {
    open: number;
    items: number[];
}

/** Returns the list that a position belongs to: arguments, the values of a row, or the columns of a SELECT. */
export function listAround(before: readonly Word[], end = before.length): List {
    const items: number[] = [];
    let depth = 0;
    for (let at = end - 1; at >= 0; at--) {
        const { key } = before[at]!;
        if (depth === 0 && startsList.test(key)) {
            return { open: at, items: [at + 1, ...items.toReversed()] };
        }
        depth += key === ")" ? 1 : key === "(" ? -1 : 0;
        if (depth === 0 && key === ",") {
            items.push(at + 1);
        }
    }
    return { open: -1, items: [0, ...items.toReversed()] };
}

/** In words: `INSERT INTO shop.dbo.orders`. */
const longestInsert = 7;

/** Returns the column that gets the next value: `INSERT INTO t (a, b) VALUES (1, `, or `SELECT 1, ` in place of VALUES. */
function insertedColumn(before: readonly Word[], { open, items }: List): string | undefined {
    const close = before[open]?.key === "SELECT" ? open - 1 : before[open - 1]?.key === "VALUES" ? open - 2 : -1;
    if (before[close]?.key !== ")") {
        return undefined;
    }
    const columns = listAround(before, close);
    const isInsert = before
        .slice(Math.max(0, columns.open - longestInsert), columns.open)
        .some(({ key }) => key === "INSERT" || key === "REPLACE");
    return isInsert ? before[columns.items[items.length - 1] ?? -1]?.content : undefined;
}

/** Returns the functions whose results suit a column or variable, judging by its name and type. */
function suitingFunctions(name: string, type: string): readonly RegExp[] {
    if (
        /^(?:date|timestamp|smalldate)/i.test(type)
        || ofDates.test(name)
        || /(?:DATE|DATETIME2?|TIMESTAMP|TIME|(?:ED|_)(?:AT|ON|WHEN)|CHANGED|CREATED|MODIFIED|UPDATED)$/.test(name)
    ) {
        return [ofDates];
    }
    if (/(?:USER|(?:USER?|ROL)_?NAME|LOGIN|(?:ED|_)BY)$/.test(name)) {
        return [ofUsers];
    }
    if (/SCHEMA(?:_?NAME)?$/.test(name)) {
        return [ofSchemas];
    }
    if (/(?:DATABASE(?:_?NAME)?|DATNAME|DB_?NAME)$/.test(name)) {
        return [ofDatabases];
    }
    if (/(?:PID|PROCESSLIST_ID)$/.test(name)) {
        return [ofSessions];
    }
    if (
        /char|text|clob|^sysname/i.test(type)
        || /(?:NAME|MAIL|PHONE|CITY|STREET|ADDRESS|TITLE|SUBJECT|DESCRIPTION|COMMENTS?|NOTES?)$/.test(name)
    ) {
        return [ofTexts];
    }
    if (/^bool/i.test(type)) {
        return [ofTruth];
    }
    if (/^(?:\w*int|pls_integer|number)/i.test(type)) {
        return [ofNumbers, ofPlaces, ofKeys];
    }
    // `database_id = DB_ID()`, `@OrderID = SCOPE_IDENTITY()`.
    return name.endsWith("ID") ? [/_ID$/, ofKeys] : [];
}

/** Returns the functions that suit a column or variable, including those that suit any. */
function functionsFor(name: string, declared: readonly Column[]): (name: string) => boolean {
    const type = declared.findLast((one) => one.name.toUpperCase() === name)?.type ?? name;
    const suiting = suitingFunctions(name, type);
    return (other) => takesAlternatives.test(other) || suiting.some((some) => some.test(other));
}

/** Returns the functions that suit an argument of a call. */
function functionsWithin(before: readonly Word[], { open, items }: List, declared: readonly Column[]): (name: string) => boolean {
    const caller = before[open - 1]?.key ?? "";
    if (takesPlaces.test(caller) && items.length > 1) {
        return (name) => ofPlaces.test(name) || ofNumbers.test(name);
    }
    if (takesSigns.test(caller) && items.length > 1) {
        return (name) => ofSigns.test(name);
    }
    if (takesAlternatives.test(caller)) {
        // `a = COALESCE(`, `COALESCE(a, `
        const named = items.length > 1 ? before[items[1]! - 2]?.content : counterpart(before.slice(0, open - 1));
        return functionsFor(named ?? "", declared);
    }
    if (caller.startsWith("DM_")) {
        // `sys.dm_db_index_physical_stats(DB_ID(), OBJECT_ID('t')`
        return (name) => ofIdentities.test(name);
    }
    if (/^CONCAT(?:_WS)?$/.test(caller)) {
        return (name) => ofTexts.test(name) || ofSigns.test(name);
    }
    if (/^QUOTE(?:NAME|_IDENT)$/.test(caller)) {
        return (name) => ofCatalogs.test(name);
    }
    const wanted = takesDates.test(caller) ? ofDates : takesTexts.test(caller) ? ofTexts : undefined;
    return (name) => wanted?.test(name) ?? false;
}

/** Returns what a position is compared with or assigned to: the name before the sign, or before BETWEEN. */
function counterpart(before: readonly Word[]): string | undefined {
    const last = before.at(-1)?.key ?? "";
    if (/^(?:[<=>]|DEFAULT)$/.test(last)) {
        const at = before.length - (/^[<>!:]$/.test(before.at(-2)?.key ?? "") ? 3 : 2);
        if (before[at - 1]?.key.startsWith("@")) {
            // `DECLARE @State int = `
            return before[at - 1]!.content;
        }
        // `v_sold orders.sold_on%TYPE := `
        const isAttribute = before[at]?.key === "TYPE" && before[at - 1]?.key === "%";
        // `v_name VARCHAR2(20) := `, `TRUNC(sold_on) = `
        const named = before[at]?.key === ")" ? listAround(before, at).open - 1 : at;
        return before[isAttribute ? at - 2 : named]?.content ?? "";
    }
    const previous = before.findLastIndex(({ key }, at) => at < before.length - 1 && /^(?:AND|BETWEEN|ON|OR|WHEN|WHERE)$/.test(key));
    const between = last === "BETWEEN" ? before.length - 1 : last === "AND" && before[previous]?.key === "BETWEEN" ? previous : -1;
    return between < 0 ? undefined : before[between - 1]?.content;
}

/** Returns the column whose value goes into a variable: `SELECT a, b INTO v_a, `. */
function selectedColumn(before: readonly Word[]): string | undefined {
    const into = before.findLastIndex(({ key }) => /^(?:INTO|;)$/.test(key));
    const { open, items } = listAround(before, Math.max(0, into));
    const item = before.slice(into).filter(({ key }) => key === ",").length;
    return before[into]?.key === "INTO" && before[open]?.key === "SELECT" ? before[(items[item + 1] ?? into + 1) - 2]?.content : undefined;
}

/** Returns the name of what a position belongs to: the other side of a comparison, the column of a value, or that of a foreign key. */
export function partnerOf(before: readonly Word[]): string {
    if (before.at(-1)?.key === "REFERENCES") {
        // `FOREIGN KEY (a) REFERENCES`, or `a int REFERENCES`
        return before[before.at(-3)?.depth === before.at(-1)!.depth + 1 ? before.length - 3 : listAround(before).items.at(-1)!]!.content;
    }
    return counterpart(before) ?? insertedColumn(before, listAround(before)) ?? selectedColumn(before) ?? "";
}

/** In letters. Shorter names don't say anything. */
const shortestAkin = 3;

/** Whether a name is another one with a prefix: `@CustomerId` and `p_customer_id` for `customer_id`. */
export function isAkin(name: string, other: string): boolean {
    const [long, short] = [name, other].map((one) => one.toUpperCase().replaceAll(/[@_]/g, "")).toSorted((a, b) => b.length - a.length);
    return short!.length >= shortestAkin && long!.endsWith(short!);
}

/** Whether a SELECT or RETURN follows a statement that inserted a row. People then ask for the key of that row. */
const isBehindInsert = (before: readonly Word[]): boolean =>
    /^(?:SELECT|RETURN)$/.test(before.at(-1)?.key ?? "")
    && before.findLast(({ key }, at) => at < before.length - 1 && /^(?:DELETE|GO|SELECT|UPDATE|VALUES)$/.test(key))?.key === "VALUES";

/** Returns the functions that a query has called before its GROUP BY, which repeats them. */
function callsToGroup(before: readonly Word[]): Set<string> {
    const group = before.findLastIndex(({ key }) => key === "GROUP");
    const select = before.findLastIndex(({ key, depth }, at) => at < group && key === "SELECT" && depth === before[group]!.depth);
    return new Set(before.slice(select, group).flatMap(({ key }, at) => (before[select + at + 1]?.key === "(" ? key : [])));
}

/** In words: how many must be the same, and how far back they are searched. */
const sameWords = 2;
const farthestSame = 500;

/** Returns the words that followed the last two before. People often repeat an expression, for example in GROUP BY. */
export function repeatedBehind(before: readonly Word[]): Set<string> {
    const recent = before.slice(-farthestSame);
    const [second, last] = [recent.at(-2)?.key, recent.at(-1)?.key];
    return new Set(
        recent.flatMap(({ key }, at) => (at >= sameWords && recent[at - 1]!.key === last && recent[at - 2]!.key === second ? key : [])),
    );
}

/** Returns the places that the likeliest functions deserve in a list of columns and variables that begin with the same letters. */
export function placesOfFunctions(before: readonly Word[]): readonly number[] {
    const { open, items } = listAround(before);
    const last = before.at(-1)?.key;
    const isArgument = before[open]?.key === "(" && before[open - 1]?.kind === "word" && !noCaller.test(before[open - 1]!.key);
    // A list that begins with plain columns mostly goes on with them.
    const isPlain = last === "," && items.every((at) => before[at + 1]?.key !== "(");
    return isArgument || isPlain ? [4] : last === "SELECT" ? [1, 3] : [2, 4];
}

/** `IF OBJECT_ID('t') IS NOT NULL` */
const findsObjects = /^(?:COL_LENGTH|DB_ID|OBJECT_ID)$/;

/** How well functions fit a position. */
export interface Fit {
    /** Whether the previous words ask for the function. */
    isWanted: (name: string) => boolean;
    /** Whether the function is allowed, but makes no sense. */
    isOdd: (name: string) => boolean;
}

/** The surroundings of a position. */
export interface Surroundings {
    engine: EngineId;
    /** The first word of the clause. */
    clause: string | undefined;
    isInQuery: boolean;
    /** Whether the query reads the server's own tables. */
    readsCatalog: boolean;
    /** Whether the query reads other tables. */
    readsData: boolean;
    /** The variables. */
    declared: readonly Column[];
}

/** In words: how far back a formula is noticed. */
const longestFormula = 30;

/** Judges functions by the previous words: by the types of what surrounds them, and by the functions that were used beside them. */
export function fitOf(before: readonly Word[], surroundings: Surroundings): Fit {
    const { isOdd, isWanted } = fitOfPlace(before, surroundings);
    const isInFormula = before.slice(-longestFormula).some(({ key }) => ofFormulas.test(key));
    return { isOdd, isWanted: (name) => isWanted(name) || (isInFormula && ofFormulas.test(name)) };
}

function fitOfPlace(before: readonly Word[], { engine, clause = "", isInQuery, readsCatalog, readsData, declared }: Surroundings): Fit {
    const [second, last] = [before.at(-2), before.at(-1)];
    const compared = counterpart(before);
    const list = listAround(before);
    const isInCall = before[list.open]?.key === "(" && before[list.open - 1]?.kind === "word" && !noCaller.test(before[list.open - 1]!.key);
    const isSelected = before[list.open]?.key === "SELECT";
    const items = list.items
        .slice(0, -1)
        .map((at) => ({ key: before[at]!.key, isBare: before[at + 1]?.key === "(" && before[at + 2]?.key === ")" }));
    // Nobody selects the same value twice.
    const selected = new Set(isSelected ? items.filter(({ isBare }) => isBare).map(({ key }) => key) : []);
    const caller = isInCall ? before[list.open - 1]!.key : "";
    const isDeep = /^[(,]$/.test(last?.key ?? "") && (takesTexts.test(caller) || takesDates.test(caller));
    const mayBeCondition = last?.key === "(" ? !isInCall : beginsCondition.test(last?.key ?? "");
    const isCondition = mayBeCondition && compared === undefined;
    const hasBooleans = engine !== "mssql" && engine !== "oracle";
    const isOfServer = isSelected && items.some(({ key }) => ofServer.test(key));
    const isAboutRows = isSelected && items.length > 0 && !isOfServer;
    const isJudged = judgesRows.test(clause);
    const isFree = compared === undefined && !isInCall;
    const isColumn = isFree && clause === "SELECT";
    const grouped = clause === "GROUP" && isFree ? callsToGroup(before) : undefined;
    const lastBlock = before.findLast(({ key }) => /^(?:CATCH|GO|PROC|PROCEDURE|TRY)$/.test(key))?.key;
    const isOdd = (name: string): boolean =>
        selected.has(name)
        || (lastBlock !== "CATCH" && name.startsWith("ERROR_"))
        || (isColumn && (ofSearches.test(name) || ofTruth.test(name)))
        || (name === "ANY" && last?.key !== "=")
        || (readsData && (ofCatalogs.test(name) || ofIdentities.test(name)))
        || (isDeep && ofRows.test(name) && !ofLimits.test(name))
        || (engine === "oracle" && (isInQuery ? ofHandlers : ofQueries).test(name))
        || (!isCondition && !hasBooleans && ofConditions.test(name))
        || (isFree && (isAboutRows || isJudged) && ofServer.test(name))
        || (isFree && isJudged && mayBeOfServer.test(name));

    const isText = before.slice(list.items.at(-1)).some(({ kind }) => kind === "string");
    const isJoined = last?.key === "+" ? isText : last?.key === "|" && second?.key === "|";
    if (isJoined) {
        // CONCAT would do the same, and SQL Server adds no numbers to strings.
        const isOther = (name: string): boolean => name === "CONCAT" || (last!.key === "+" && /^(?:AVG|COUNT|SUM)$/.test(name));
        return { isOdd: (name) => isOther(name) || isOdd(name), isWanted: (name) => ofTexts.test(name) || ofSigns.test(name) };
    }
    if (last?.key === "/") {
        // NULLIF prevents a division by zero.
        return { isOdd, isWanted: (name) => name === "NULLIF" };
    }
    if (compared !== undefined) {
        return { isOdd, isWanted: functionsFor(compared, declared) };
    }
    if (grouped) {
        return { isOdd: (name) => !grouped.has(name) && isOdd(name), isWanted: (name) => grouped.has(name) };
    }
    if (isInCall && /^(?:[(,*+-]|FROM)$/.test(last?.key ?? "")) {
        return { isOdd, isWanted: functionsWithin(before, list, declared) };
    }
    if (last?.key !== "," && last?.key !== "(") {
        const isKeyWanted = isBehindInsert(before);
        return {
            isOdd,
            isWanted: (name) =>
                (isCondition && (ofConditions.test(name) || ofComparisons.test(name)))
                || (readsCatalog && ofCatalogs.test(name))
                || (last?.key === "IF" && findsObjects.test(name))
                || (isKeyWanted && ofKeys.test(name)),
        };
    }
    const column = insertedColumn(before, list);
    if (column !== undefined) {
        return { isOdd, isWanted: functionsFor(column, declared) };
    }
    // ERROR_NUMBER is followed by ERROR_MESSAGE, JSON_VALUE by JSON_QUERY, and YEAR by MONTH.
    const previous = items.at(-1)?.key ?? "";
    const [family] = /^(?:ERROR|JSONB?|REGEXP|XML)_?/.exec(previous) ?? [];
    const hasWindow = isSelected && before.some(({ key }, at) => at > list.open && key === "OVER");
    const hasGroups = isSelected && items.some(({ key }) => ofGroups.test(key));
    return {
        isOdd,
        isWanted: (name) =>
            (hasWindow && ofWindows.test(name))
            || (hasGroups && ofStatistics.test(name))
            || (readsCatalog && ofCatalogs.test(name))
            || (takesDates.test(previous) && takesDates.test(name))
            || (family === undefined
                ? isOfServer && !name.startsWith("ERROR") && (ofServer.test(name) || mayBeOfServer.test(name))
                : name.startsWith(family)),
    };
}
