import type { NameInCode, NamesInCode } from "../../../language/namesInCode.ts";
import { asName } from "../assistantGate.ts";
import type { Judge, JudgeSurroundings } from "./judge.ts";
import { hasSecretVariable, tellsPassword } from "./mysqlSecrets.ts";
import { computing, grammar, reserved } from "./mysqlWords.ts";

/** Keywords for what a stored function may do even though its transaction can't change a table. */
const doing =
    /^(?:outfile|dumpfile|global|persist|persist_only|prepare|execute|load|call|kill|flush|reset|lock|insert|update|delete|truncate|create|drop|alter|grant|revoke|nextval|setval|install|uninstall|handler|xa|shutdown|restart|clone|purge|binlog)$/;
/** With brackets, these are functions for texts and numbers. */
const alsoFunction = /^(?:insert|truncate)$/;
/** Keywords with the same meaning whose first word could also be a column. */
const doingByTwo =
    /^(?:change (?:master|replication)|(?:start|stop) (?:all|slave|replica|group_replication)|replace into|session transaction|next value|set names)$/;
/** The same, unless the words are variables. Those are followed by an equals sign instead of another word. */
const doingByThree = /^set (?:statement|charset|character|role)$/;
/** Settings that change how the session reads later texts, or that allow it to write. */
const ownSetting = /^(?:sql_mode|(?:tx|transaction)_read_only|character_set_client)$/;

/** Statements that only compute. Any other statement that a version allows in functions is a reason to ask. */
const mereStatement =
    /^(?:begin|not|end|declare|set|if|elseif|else|case|when|while|loop|repeat|until|for|leave|iterate|return|open|fetch|close|select|with|values|do|signal|resignal|get)$/;
/** After these, a statement is certain to begin. After the words of the other list, an expression may follow instead. */
const beforeStatement = /^(?:;|begin|loop|repeat)$/;
const beforeEither = /^(?:then|else|do)$/;
/**
 * Words that may follow a column in such an expression. The first word of a statement is followed by any other word or by the statement's
 * end.
 */
const behindColumn = /^(?:when|else|end|and|or|xor|is|in|not|like|rlike|regexp|between|div|mod|collate|member|sounds|at)$/;
/** The first words of expressions that begin with two words. */
const beforeValue = /^(?:binary|interval)$/;

/** Returns a name in lower case and without accents. In some places, the server takes "İ" for "i" and "ß" for "s". */
const plainName = (name: string): string =>
    name.replaceAll("ß", "s").normalize("NFKD").replaceAll(/\p{M}/gu, "").toUpperCase().toLowerCase();

/** Returns the keyword, or an empty text for a quoted name, which is never one. */
const wordOf = ({ path, isQuoted }: NameInCode): string => (isQuoted ? "" : path[0]!.toLowerCase());

/** Whether a statement begins here that isn't known to only compute. */
function isUnknownStatement(names: readonly NameInCode[], at: number): boolean {
    const { behind = "", call } = names[at]!;
    const word = wordOf(names[at]!);
    const next = names[at + 1];
    if (mereStatement.test(word) || next?.behind === ":") {
        return false;
    }
    return (
        beforeStatement.test(behind)
        || (beforeEither.test(behind)
            && !call
            && !beforeValue.test(word)
            && (next?.behind === ";" || (next?.behind === word && !behindColumn.test(wordOf(next)))))
    );
}

/** Whether this declares a handler whose statement only computes, as in `declare continue handler for not found set done = 1`. */
function isMereHandler(names: readonly NameInCode[], at: number): boolean {
    const [handler, ...rest] = names.slice(at, at + 5).map(wordOf);
    const condition = /^for (?:not found|sqlexception|sqlwarning)(?= )/.exec(rest.join(" "))?.[0].split(" ") ?? [];
    const body = names[at + 1 + condition.length];
    return (
        handler === "handler"
        && /^(?:continue|exit)$/.test(names[at]!.behind ?? "")
        && body?.behind === condition.at(-1)
        && mereStatement.test(wordOf(body!))
    );
}

/** Returns what a function with these names does beyond computing. */
function doingIn(names: readonly NameInCode[]): string | undefined {
    const at = names.findIndex((name, place) => {
        const word = wordOf(name);
        const next = names[place + 1]?.path[0]?.toLowerCase();
        return (
            (doing.test(word) && !(alsoFunction.test(word) && name.call) && !isMereHandler(names, place))
            || name.path.some((part) => ownSetting.test(plainName(part)))
            || (name.behind === "@" && name.path[0]!.toLowerCase() === "global")
            || doingByTwo.test(`${word} ${next}`)
            || (doingByThree.test(`${word} ${next}`) && names[place + 2]?.behind === next)
            || isUnknownStatement(names, place)
        );
    });
    return at < 0 ? undefined : (wordOf(names[at]!) || names[at]!.path.join(".")).toUpperCase();
}

/** Whether the server reads a text differently from Pelquin in these SQL modes. A routine keeps the modes in which it was created. */
const isReadDifferently = (text: string, modes: string): boolean =>
    modes.includes("ORACLE")
    || (modes.includes("ANSI_QUOTES") && text.includes('"'))
    || (modes.includes("NO_BACKSLASH_ESCAPES") && text.includes("\\"));

/** Storage engines whose tables are outside the database. */
const outside = /^(?:FEDERATED|CONNECT|SPIDER|SPHINX|CASSANDRA|CSV|ODBC|S3)$/i;

/**
 * Whether a mistake in a column's name could crash MariaDB, as in `select shop.orders.mistake from orders join items using (id)`. The server
 * would end all sessions.
 */
const mayCrash = (names: readonly NameInCode[]): boolean =>
    names.some(({ path }) => path.length > 2)
    && names.some((name) => wordOf(name) === "natural" || (wordOf(name) === "using" && name.call !== undefined));

/** What SHOW may return without asking. Passwords are removed from its answers. */
const shown =
    /^show (?:full |extended |global |session |count |all )*(?:databases|schemas|tables|table status|open tables|columns|fields|index|indexes|keys|create (?:table|view|procedure|function|trigger|event|database|schema|sequence|package|package body)|status|variables|engines|storage engines|engine|processlist|warnings|errors|privileges|plugins|collation|charset|character set|triggers|events|procedure|function|package|master status|replica status|slave status|all slaves status|binary log status|binary logs|master logs|grants|locales|profiles|profile|replicas|slave hosts)\b/;

const systemOwners = /^(?:mysql\.(?:sys|infoschema|session)|mariadb\.sys)@localhost$/;

/** The most views and functions that are examined. */
const mostThings = 200;

interface Place {
    schema: string;
    name: string;
}

/** As written, because "Orders" and "orders" may be two tables. */
const writtenOf = ({ schema, name }: Place): string => `${schema}.${name}`;
const keyOf = (place: Place): string => writtenOf(place).toLowerCase();

const placeOf = ({ path }: NameInCode, current: string): Place => ({
    schema: path.length > 1 ? path.at(-2)! : current,
    name: path.at(-1)!,
});

/**
 * A table name follows these words. After a FROM it may also follow the characters of the other list. So may columns, but the only cost is
 * an extra lookup.
 */
const beforeTable = /^(?:from|join|straight_join|table)$/;
const beforeMoreTables = /^[,(]$/;
/** Without quotes, no table can have such a name. Looking up a long list of numbers would take seconds. */
const isNumber = /^[\d.]+$/;

/**
 * Whether the brackets belong to a harmless call, provided that there is no stored function with that name. With a space before the
 * bracket, the server may look for a stored function first.
 */
const isComputing = ({ path: [name = "", ...more], isQuoted, call, behind = "" }: NameInCode): boolean =>
    more.length === 0
    && !isQuoted
    && (grammar.has(name.toLowerCase()) || (call === "close" && computing.has(name.toLowerCase())) || /^(?:with|recursive)$/.test(behind));

/** Whether this is a later part of a WITH that names its columns, as in `, b (x, y) as (select ...)`. */
function isPartOfWith(names: readonly NameInCode[], at: number): boolean {
    const afterColumns = names.find(({ behind = "" }, place) => place > at && !/^[(,]$/.test(behind));
    return names[at]!.behind === "," && afterColumns?.behind === ")" && afterColumns.call !== undefined && wordOf(afterColumns) === "as";
}

interface Text {
    what: string;
    code: NamesInCode;
    schema: string;
}

async function lookUp<Row extends string[]>(
    { session, signal }: JudgeSurroundings,
    places: readonly Place[],
    question: (isIt: string) => string,
    schemaColumn: string,
    nameColumn: string,
): Promise<Row[]> {
    if (places.length === 0) {
        return [];
    }
    // The server finds a single table quickly only if both parts of its name are given this way.
    const text = places.map(() => question(`${schemaColumn} = ? and ${nameColumn} = ?`)).join(" union all ");
    return (await session.rows({ text, parameters: places.flatMap(({ schema, name }) => [schema, name]) }, { signal })) as Row[];
}

/**
 * In MySQL, function calls always have brackets, so the text shows every call. The text of views and functions in the database is examined
 * in the same way.
 */
export const judgeMysql: Judge = async (query, surroundings) => {
    const { session, signal, namesIn } = surroundings;
    if (session.server.startsWith("MariaDB") && mayCrash(query.names)) {
        throw new Error(
            "This wasn't sent: if a column doesn't exist, it could crash MariaDB. With USING or NATURAL JOIN, use aliases instead of names with three parts.",
        );
    }
    const [[current = "", mode = ""] = []] = (await session.rows("select ifnull(database(), ''), @@sql_mode", { signal })) as string[][];
    if (isReadDifferently(query.statement, mode)) {
        return [`The server reads quotes differently (sql_mode ${mode}).`];
    }
    if (query.isShow) {
        const text = query.names
            .map(({ path }) => path.join("."))
            .join(" ")
            .toLowerCase();
        if (!shown.test(text)) {
            return ["Pelquin doesn't know what this shows."];
        }
        // Passwords are removed from the answer, but a condition could still reveal them.
        if (/\bvariables\b.* value\b/.test(text) && (await hasSecretVariable(session, signal))) {
            return ["It searches settings, and one of them is a password."];
        }
    }
    const reasons = new Set<string>();
    const seen = new Set<string>();
    const isNew = (key: string): boolean => !seen.has(key) && seen.add(key).size > 0;
    let texts: Text[] = [{ what: "", code: query, schema: current }];
    while (texts.length > 0 && reasons.size === 0) {
        if (seen.size > mostThings * 10) {
            return ["It leads to more views and functions than can be checked."];
        }
        const routines = new Map<string, Place & { isComputing: boolean }>();
        const tables = new Map<string, Place>();
        for (const { what, code, schema } of texts) {
            const does = what === "" ? undefined : doingIn(code.names);
            if (does !== undefined) {
                reasons.add(`It calls ${asName(what)}, which has ${does} in it.`);
            }
            let hasFrom = false;
            for (const [at, name] of code.names.entries()) {
                const { call, behind = "" } = name;
                const word = wordOf(name);
                const place = placeOf(name, schema);
                const written = writtenOf(place);
                const key = keyOf(place);
                hasFrom ||= word === "from";
                if (call && !reserved.has(word) && !isPartOfWith(code.names, at) && isNew(`${written}()${call}`)) {
                    routines.set(written, { ...place, isComputing: isComputing(name) && (routines.get(written)?.isComputing ?? true) });
                }
                if (
                    !call
                    && !isNumber.test(word)
                    && !reserved.has(word)
                    && (beforeTable.test(behind) || (hasFrom && beforeMoreTables.test(behind)))
                    && isNew(written)
                ) {
                    tables.set(written, place);
                }
                const reads = (column: string): boolean =>
                    code.hasStar
                    || behind === "table"
                    // NATURAL JOIN compares columns that the text doesn't name, and EXPLAIN shows their values.
                    || code.names.some(({ path }) =>
                        [column, "natural"].includes(plainName(path.at(-1)!).replace(/^info_binary$/, "info")),
                    );
                if (await tellsPassword(plainName(key), reads, session, signal)) {
                    reasons.add(`It reads passwords in ${key}.`);
                }
            }
        }
        const found: { what: string; text: string | null; schema: string; readBy?: string }[] = [];
        const stored = await lookUp<[string, string, string, string]>(
            surroundings,
            [...routines.values()],
            (isIt) => `select routine_schema, routine_name, routine_definition, sql_mode from information_schema.routines where ${isIt}`,
            "routine_schema",
            "routine_name",
        );
        const areStored = new Set(stored.map(([schema, name]) => keyOf({ schema, name })));
        for (const routine of routines.values()) {
            if (!routine.isComputing && !areStored.has(keyOf(routine))) {
                reasons.add(`It calls ${asName(routine.name)}.`);
            }
        }
        found.push(...stored.map(([schema, name, text, readBy]) => ({ what: name, text, schema, readBy })));
        const known = await lookUp<[string, string, string, string]>(
            surroundings,
            [...tables.values()],
            (isIt) => `select table_schema, table_name, table_type, engine from information_schema.tables where ${isIt}`,
            "table_schema",
            "table_name",
        );
        known
            .filter(([, , , engine]) => outside.test(engine ?? ""))
            .forEach(([schema, name]) => reasons.add(`It reads ${asName(`${schema}.${name}`)}, which is outside the database.`));
        const views = await lookUp<[string, string, string, string]>(
            surroundings,
            known.filter(([, , type]) => type === "VIEW").map(([schema, name]) => ({ schema, name })),
            (isIt) => `select table_schema, table_name, definer, view_definition from information_schema.views where ${isIt}`,
            "table_schema",
            "table_name",
        );
        for (const [schema, name, owner, text] of views) {
            if (!systemOwners.test(owner)) {
                found.push({ what: name, text, schema });
            }
        }
        texts = [];
        for (const { what, text, schema, readBy = "" } of found) {
            const code = text && !isReadDifferently(text, readBy) ? await namesIn(text, "mysql") : undefined;
            if (code) {
                texts.push({ what, code, schema });
            } else {
                reasons.add(`It uses ${asName(what)}, whose text ${text ? "can't be analysed" : "this login isn't allowed to see"}.`);
            }
        }
    }
    return [...reasons];
};
