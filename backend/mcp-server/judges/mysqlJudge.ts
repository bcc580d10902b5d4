import type { NameInCode, NamesInCode } from "../../../language/namesInCode.ts";
import { asName } from "../assistantGate.ts";
import type { Judge, JudgeSurroundings } from "./judge.ts";
import { hasSecretVariable, tellsPassword } from "./mysqlSecrets.ts";
import { computing, grammar, reserved } from "./mysqlWords.ts";

/** What a stored function may do although its transaction can't change a table. */
const doing =
    /^(?:outfile|dumpfile|global|persist|persist_only|prepare|execute|load|call|kill|flush|reset|lock|insert|update|delete|truncate|create|drop|alter|grant|revoke|nextval|setval|install|uninstall|handler|xa|shutdown|restart|clone|purge|binlog)$/;
/** So do these, whose first words may be columns. */
const doingByTwo =
    /^(?:change (?:master|replication)|(?:start|stop) (?:all|slave|replica|group_replication)|replace into|session transaction|next value|set names)$/;
/** And these, unless they are variables: then an equals sign stands behind them, and no word. */
const doingByThree = /^set (?:statement|charset|character|role)$/;
/** With these it would change how its session reads later texts, or let it write. */
const ownSetting = /^(?:sql_mode|(?:tx|transaction)_read_only|character_set_client)$/;

/** These statements only compute. Whatever else a version lets functions do is a reason. */
const mereStatement =
    /^(?:begin|not|end|declare|set|if|elseif|else|case|when|while|loop|repeat|until|for|leave|iterate|return|open|fetch|close|select|with|values|do|signal|resignal|get)$/;
/** A statement surely begins behind these. Behind the others it may be an expression, too. */
const beforeStatement = /^(?:;|begin|loop|repeat)$/;
const beforeEither = /^(?:then|else|do)$/;
/** What may follow a column there. Behind a statement's first word stands another word, or its end. */
const behindColumn = /^(?:when|else|end|and|or|xor|is|in|not|like|rlike|regexp|between|div|mod|collate|member|sounds|at)$/;
/** Expressions that begin with two words. */
const beforeValue = /^(?:binary|interval)$/;

/** A word of the grammar, as far as it isn't a column. */
const wordOf = ({ path, isQuoted }: NameInCode): string => (isQuoted ? "" : path[0]!.toLowerCase());

/** Whether a statement begins with a name that isn't known to compute only. */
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

/** What a function does with these names beyond computing. */
function doingIn(names: readonly NameInCode[]): string | undefined {
    const at = names.findIndex((name, place) => {
        const word = wordOf(name);
        const next = names[place + 1]?.path[0]?.toLowerCase();
        return (
            doing.test(word)
            || name.path.some((part) => ownSetting.test(part.toLowerCase()))
            || (name.behind === "@" && name.path[0]!.toLowerCase() === "global")
            || doingByTwo.test(`${word} ${next}`)
            || (doingByThree.test(`${word} ${next}`) && names[place + 2]?.behind === next)
            || isUnknownStatement(names, place)
        );
    });
    return at < 0 ? undefined : (wordOf(names[at]!) || names[at]!.path.join(".")).toUpperCase();
}

/** With these the server reads quotes, or calls, in another way than Pelquin. A routine keeps the ones that it was made with. */
const ownReading = /ANSI_QUOTES|NO_BACKSLASH_ESCAPES|ORACLE/;

/** Engines whose tables lie elsewhere. */
const outside = /^(?:FEDERATED|CONNECT|SPIDER|CSV|ODBC|S3)$/i;

/** What SHOW may tell unasked. Passwords are left out of its answers. */
const shown =
    /^show (?:full |extended |global |session |count |all )*(?:databases|schemas|tables|table status|open tables|columns|fields|index|indexes|keys|create (?:table|view|procedure|function|trigger|event|database|schema|sequence|package|package body)|status|variables|engines|storage engines|engine|processlist|warnings|errors|privileges|plugins|collation|charset|character set|triggers|events|procedure|function|package|master status|replica status|slave status|all slaves status|binary log status|binary logs|master logs|grants|locales|profiles|profile|replicas|slave hosts)\b/;

const systemOwners = /^(?:mysql\.(?:sys|infoschema|session)|mariadb\.sys)@localhost$/;

/** How many views and functions are gone through at most. */
const mostThings = 200;

interface Place {
    schema: string;
    name: string;
}

const keyOf = ({ schema, name }: Place): string => `${schema}.${name}`.toLowerCase();

const placeOf = ({ path }: NameInCode, current: string): Place => ({
    schema: path.length > 1 ? path.at(-2)! : current,
    name: path.at(-1)!,
});

/** Tables stand behind these, and behind the others once there was a FROM. Columns do so, too, which only costs the server a look. */
const beforeTable = /^(?:from|join|straight_join|table)$/;
const beforeMoreTables = /^[,(]$/;

/**
 * Whether brackets call something harmless, unless there is a stored function of that name. Behind a blank the server may look for one of
 * those first.
 */
const isComputing = ({ path: [name = "", ...more], isQuoted, call, behind = "" }: NameInCode): boolean =>
    more.length === 0
    && !isQuoted
    && (grammar.has(name.toLowerCase()) || (call === "close" && computing.has(name.toLowerCase())) || /^(?:with|recursive)$/.test(behind));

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
    // The server finds a single table quickly only if both of its names are given so.
    const text = places.map(() => question(`${schemaColumn} = ? and ${nameColumn} = ?`)).join(" union all ");
    return (await session.rows({ text, parameters: places.flatMap(({ schema, name }) => [schema, name]) }, { signal })) as Row[];
}

/**
 * Functions have brackets there always, so the text tells all that is called. What is written in the database, views and functions, is looked
 * through in the same way.
 */
export const judgeMysql: Judge = async (query, surroundings) => {
    const { session, signal, namesIn } = surroundings;
    const [[current = "", mode = ""] = []] = (await session.rows("select ifnull(database(), ''), @@sql_mode", { signal })) as string[][];
    if (ownReading.test(mode)) {
        return [`The server reads quotes in its own way (sql_mode ${mode}).`];
    }
    if (query.isShow) {
        const text = query.names
            .map(({ path }) => path.join("."))
            .join(" ")
            .toLowerCase();
        if (!shown.test(text)) {
            return ["Pelquin doesn't know what this shows."];
        }
        // Passwords are left out of the answer, but a condition could find out what they are.
        if (/\bvariables\b.* value\b/.test(text) && (await hasSecretVariable(session, signal))) {
            return ["It looks through settings, and one of them is a password."];
        }
    }
    const reasons = new Set<string>();
    const seen = new Set<string>();
    const isNew = (key: string): boolean => !seen.has(key) && seen.add(key).size > 0;
    let texts: Text[] = [{ what: "", code: query, schema: current }];
    while (texts.length > 0 && reasons.size === 0) {
        if (seen.size > mostThings * 10) {
            return ["It leads to more views and functions than can be looked through."];
        }
        const routines = new Map<string, Place & { isComputing: boolean }>();
        const tables = new Map<string, Place>();
        for (const { what, code, schema } of texts) {
            const does = what === "" ? undefined : doingIn(code.names);
            if (does !== undefined) {
                reasons.add(`It calls ${asName(what)}, which has ${does} in it.`);
            }
            let hasFrom = false;
            for (const name of code.names) {
                const { call, behind = "" } = name;
                const word = wordOf(name);
                const place = placeOf(name, schema);
                const key = keyOf(place);
                hasFrom ||= word === "from";
                if (call && !reserved.has(word) && isNew(`${key}()${call}`)) {
                    routines.set(key, { ...place, isComputing: isComputing(name) && (routines.get(key)?.isComputing ?? true) });
                }
                if (
                    !call
                    && !reserved.has(word)
                    && (beforeTable.test(behind) || (hasFrom && beforeMoreTables.test(behind)))
                    && isNew(key)
                ) {
                    tables.set(key, place);
                }
                const reads = (column: string): boolean =>
                    code.hasStar
                    || behind === "table"
                    || code.names.some(
                        ({ path }) =>
                            path
                                .at(-1)!
                                .toLowerCase()
                                .replace(/^info_binary$/, "info") === column,
                    );
                if (await tellsPassword(key, reads, session, signal)) {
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
        for (const [schema, name, text, readBy] of stored) {
            routines.delete(keyOf({ schema, name }));
            found.push({ what: name, text, schema, readBy });
        }
        routines.forEach(({ name, isComputing: isHarmless }) => isHarmless || reasons.add(`It calls ${asName(name)}.`));
        const known = await lookUp<[string, string, string, string]>(
            surroundings,
            [...tables.values()],
            (isIt) => `select table_schema, table_name, table_type, engine from information_schema.tables where ${isIt}`,
            "table_schema",
            "table_name",
        );
        known
            .filter(([, , , engine]) => outside.test(engine ?? ""))
            .forEach(([schema, name]) => reasons.add(`It reads ${asName(`${schema}.${name}`)}, which lies outside of the database.`));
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
            const code = text && !ownReading.test(readBy) ? await namesIn(text, "mysql") : undefined;
            if (code) {
                texts.push({ what, code, schema });
            } else {
                reasons.add(`It uses ${asName(what)}, whose text ${text ? "can't be read for sure" : "this login may not see"}.`);
            }
        }
    }
    return [...reasons];
};
