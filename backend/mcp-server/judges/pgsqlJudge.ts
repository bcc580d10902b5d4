import type { NamesInCode } from "../../../language/namesInCode.ts";
import type { QueryCode } from "../../../language/statementIntent.ts";
import { tokensOf } from "../../../language/plainCode.ts";
import { quotedName } from "../../../language/sqlNames.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { asName } from "../assistantGate.ts";
import type { Judge, JudgeSurroundings } from "./judge.ts";
import {
    askCatalog,
    firstOwn,
    inText,
    usedByNames,
    usedByQuery,
    type Names,
    type Relation,
    type Routine,
    type Things,
} from "./pgsqlThings.ts";

/** PostgreSQL's own volatile functions that only read. Functions that a new version adds are a reason to ask. */
const quiet =
    /^(?:random(?:_normal)?|setseed|gen_random_uuid|uuidv[47]|clock_timestamp|timeofday|currval|lastval|current_query|array_sample|array_shuffle|bernoulli|system|txid_status|pg_(?:sleep(?:_for|_until)?|\w+_size|stat_get_\w+|control_\w+|blocking_pids|lock_status|is_\w+|partition_\w+|prepared_xact|last_\w+|current_wal\w*|sequence_last_value|get_\w+|\w+_actual_version|jit_available|notification_queue_usage))$/;

/**
 * Functions that are declared harmless but run the contents of a text, or convert it to a type whose checks and comparisons may call
 * anything.
 */
const runningTexts = /_to_xml|^pg_input_|^(?:domain|record|array|(?:multi)?range)_(?:in|recv)$|^satisfies_hash_partition$/;

/** Extensions whose functions only compute. Their volatile functions are excluded. */
const computing = new Set(
    `address_standardizer bloom btree_gin btree_gist citext cube earthdistance fuzzystrmatch h3 h3_postgis hll hstore intagg intarray ip4r isn
    ltree orafce pg_bigm pg_trgm pgroonga plpgsql postgis postgis_sfcgal prefix rdkit roaringbitmap rum seg semver sslinfo tdigest timescaledb
    timescaledb_toolkit topn tsm_system_rows tsm_system_time unaccent unit vector vectorscale`.split(/\s+/),
);
/** In these extensions, volatile functions are harmless too. */
const computingAnew = new Set(["uuid-ossp", "pgcrypto", "pg_stat_statements"]);

/** Keywords for what a routine may do even though its transaction can't change a table. */
const doing =
    /^(?:execute|copy|load|checkpoint|notify|lock|call|do|insert|update|delete|merge|truncate|create|drop|alter|grant|revoke|refresh|reindex|cluster|analy[sz]e)$/;

/** The operators that these keywords call. */
const calledByWords: Record<string, string> = {
    like: "~~ !~~",
    ilike: "~~* !~~*",
    similar: "~ !~",
    between: "< <= > >=",
    ...Object.fromEntries(["in", "case", "nullif", "using", "natural", "distinct"].map((word) => [word, "= <>"])),
};

/** The most routines that are examined. */
const mostRoutines = 300;

/** TimescaleDB's functions that fill gaps in results. They are volatile, but only compute. */
const fillingGaps = /^(?:time_bucket_gapfill|locf|interpolate)$/;

/**
 * Functions of these extensions that do more, although some are declared harmless. They use tables, functions or models whose names they
 * are given, or run an expression, as those for rasters do. Rasters were a part of PostGIS until its third version.
 */
const doingMore =
    /reset|totable$|^(?:standardize_address|pgroonga_(?:query_expand|language_model\w*)|map_(?:data|series))$|st_(?:mapalgebra|value(?:count|percent)|(?:approx)?(?:count|summarystats|histogram|quantile))/;

/** Some functions put such names into the SQL that they execute, as PostGIS does in ST_FindExtent. A name may contain other SQL. */
const isKnown = ({ name, isVolatile, extension = "", source = "" }: Routine): boolean =>
    (computingAnew.has(extension) || (computing.has(extension) && (!isVolatile || fillingGaps.test(name))))
    && !doingMore.test(name)
    && !/\bexecute\b/i.test(source);

/** Functions that convert topologies and rasters to places. The server could use them in every query on places, or even in every query. */
const conversions: Record<string, RegExp> = {
    postgis_topology: /^(?:geometry|st_simplify)$/,
    postgis_raster: /^(?:st_convexhull|bytea|raster_\w+)$/,
};
const isConversion = ({ name, extension = "" }: Routine): boolean => conversions[extension]?.test(name) ?? false;

/** Whether a function constructs a range. Such functions have the same name as the range type. */
const makesRange = ({ language, source = "" }: Routine): boolean => language === "internal" && /^(?:multi)?range_constructor/.test(source);

const isReadable = ({ language }: Routine): boolean => language === "sql" || language === "plpgsql";

/** Matches passwords in statements and in connection strings, whether these are lists of settings or URLs. */
const password = String.raw`\mpassw(or)?d(\s+|\s*=\s*)((e|u&)?'|\$\D)|\mpassw(or)?d=[^\s$'*]|://[^\s:/@]*:[^\s/@]+@`;
const holdsPassword = inText(password);
const inSettings = `select from pg_catalog.pg_settings
    where concat_ws(' ', setting, reset_val) ~* ${inText(String.raw`${password}|\mpassw(or)?d\s*=\s*[^\s$'*]`)}`;
const inActivity = `select from pg_catalog.pg_stat_activity where pid <> pg_backend_pid() and query ~* ${holdsPassword}`;
const inStatistics = `select from pg_catalog.pg_statistic s join pg_catalog.pg_attribute a on a.attrelid = s.starelid and a.attnum = s.staattnum
    where a.attrelid < ${firstOwn} and a.attname in ('rolpassword', 'umoptions', 'subconninfo') and s.stakind1 <> 0`;
const inOwnSettings =
    "select from pg_catalog.pg_db_role_setting s cross join lateral unnest(s.setconfig) one where one ~* '^[^=]*[.][^=]*(secret|passw|token|key)'";
/** Shown with the roles. */
const inRoleSettings = `${inOwnSettings} and s.setdatabase = 0`;
/** Secrets in the options of foreign servers and tables. */
const inOptions = `select from (
        select unnest(srvoptions) from pg_catalog.pg_foreign_server union all select unnest(ftoptions) from pg_catalog.pg_foreign_table
        union all select unnest(fdwoptions) from pg_catalog.pg_foreign_data_wrapper
    ) option(own) where own ~* ${inText(String.raw`secret|passw|pwd|token|[^=]*key=|://[^\s:/@]*:[^\s/@]+@`)}`;
const inStatements = ({ schema }: Pick<Relation, "schema">): string =>
    `select from ${quotedName("pgsql", schema)}.pg_stat_statements where query ~* ${holdsPassword}`;

interface Secret {
    columns: RegExp;
    /** A query that finds something if the columns contain a secret now. If missing, they always do. */
    asLongAs?: (relation: Relation) => string;
}

/** Where the server stores credentials. */
const secrets: Record<string, Secret> = {
    pg_authid: { columns: /^rolpassword$/ },
    pg_shadow: { columns: /^passwd$/ },
    pg_user_mapping: { columns: /^umoptions$/ },
    pg_user_mappings: { columns: /^umoptions$/ },
    _pg_user_mappings: { columns: /^umoptions$/ },
    user_mapping_options: { columns: /^option_value$/ },
    pg_subscription: { columns: /^subconninfo$/ },
    pg_foreign_server: { columns: /^srvoptions$/, asLongAs: () => inOptions },
    _pg_foreign_servers: { columns: /^srvoptions$/, asLongAs: () => inOptions },
    foreign_server_options: { columns: /^option_value$/, asLongAs: () => inOptions },
    pg_foreign_table: { columns: /^ftoptions$/, asLongAs: () => inOptions },
    _pg_foreign_tables: { columns: /^ftoptions$/, asLongAs: () => inOptions },
    foreign_table_options: { columns: /^option_value$/, asLongAs: () => inOptions },
    pg_foreign_data_wrapper: { columns: /^fdwoptions$/, asLongAs: () => inOptions },
    _pg_foreign_data_wrappers: { columns: /^fdwoptions$/, asLongAs: () => inOptions },
    foreign_data_wrapper_options: { columns: /^option_value$/, asLongAs: () => inOptions },
    node_interface: { columns: /^if_dsn$/ },
    pga_jobstep: { columns: /^jstconnstr$/ },
    pg_dist_authinfo: { columns: /^authinfo$/ },
    pg_largeobject: { columns: /^data$/ },
    pg_hba_file_rules: { columns: /^options$/ },
    pg_file_settings: { columns: /^setting$/, asLongAs: () => inSettings },
    pg_settings: { columns: /^(?:setting|reset_val)$/, asLongAs: () => inSettings },
    pg_db_role_setting: { columns: /^setconfig$/, asLongAs: () => inOwnSettings },
    pg_roles: { columns: /^rolconfig$/, asLongAs: () => inRoleSettings },
    pg_user: { columns: /^useconfig$/, asLongAs: () => inRoleSettings },
    pg_stat_activity: { columns: /^query$/, asLongAs: () => inActivity },
    pg_stat_statements: { columns: /^query$/, asLongAs: inStatements },
    pg_statistic: { columns: /^stavalues/, asLongAs: () => inStatistics },
    pg_stats: { columns: /^(?:most_common|histogram)/, asLongAs: () => inStatistics },
};

/** The functions that some of these views call. */
const secretRoutines: Record<string, (routine: Routine) => string> = {
    pg_show_all_settings: () => inSettings,
    current_setting: () => inSettings,
    pg_stat_get_activity: () => inActivity,
    pg_stat_get_backend_activity: () => inActivity,
    pg_stat_statements: inStatements,
};

/** If only names are known, `columns` is missing, and any column may be meant. */
type FoundThings = Omit<Things, "columns"> & Partial<Pick<Things, "columns">>;

/** Relations and functions that belong to extensions. */
const ofExtensions = /^(?:pg_stat_statements|node_interface|pga_jobstep|pg_dist_authinfo)$/;
const isServersOwn = ({ id, name }: Relation | Routine): boolean => id < firstOwn || ofExtensions.test(name);
const holdsSecrets = (relation: Relation): boolean => Object.hasOwn(secrets, relation.name) && isServersOwn(relation);

async function secretsAmong(
    { session, signal }: JudgeSurroundings,
    { relations, routines, columns: read }: FoundThings,
): Promise<string[]> {
    /** If the server doesn't show this login something now, its queries won't see it either. */
    const isThere = async (question: string | undefined): Promise<boolean> => {
        try {
            return question === undefined || (await askCatalog(session, `select where exists (${question})`, signal)).length > 0;
        } catch (error) {
            if (error instanceof StatementError && (error.code === "42501" || error.code === "55000")) {
                return false;
            }
            throw error;
        }
    };
    const found: string[] = [];
    for (const relation of relations.filter(holdsSecrets)) {
        const { columns, asLongAs } = secrets[relation.name]!;
        const isRead = (read ? (read.get(relation.id) ?? []) : [""]).some((column) => column === "" || columns.test(column));
        if (isRead && (await isThere(asLongAs?.(relation)))) {
            found.push(`It reads passwords in ${relation.name}.`);
        }
    }
    for (const routine of routines.filter((one) => isServersOwn(one) && Object.hasOwn(secretRoutines, one.name))) {
        if (await isThere(secretRoutines[routine.name]!(routine))) {
            found.push(`It may read passwords with ${routine.name}.`);
        }
    }
    return found;
}

/** Returns why a routine isn't harmless, or its text if that has to be examined. */
function lookAt(routine: Routine): { reason?: string; text?: string } {
    const { id, name, isVolatile, language, source } = routine;
    if (id < firstOwn) {
        return runningTexts.test(name) || (isVolatile && !quiet.test(name)) ? { reason: `It calls ${asName(name)}.` } : {};
    }
    if (isKnown(routine) || isConversion(routine) || makesRange(routine)) {
        return {};
    }
    return isReadable(routine) || source === undefined
        ? { text: source }
        : { reason: `It calls ${asName(name)}, which is written in ${language}.` };
}

/** A function can be called with brackets, or like a column of the value before it. */
function addNames(to: Names, { names, operators }: NamesInCode): void {
    for (const { path, call } of names) {
        path.forEach((part, at) => (call || at > 0 ? to.routines : to.others).add(part));
        path.forEach((part) => to.others.add(part));
        if (Object.hasOwn(calledByWords, path[0]!)) {
            to.operators.add(calledByWords[path[0]!]!);
        }
    }
    operators.forEach((operator) => to.operators.add(operator));
}

const noNames = (): Names => ({ routines: new Set(), others: new Set(), operators: new Set() });

/** With this old setting, a backslash before a quote doesn't end the text. */
const hasOldTexts = async (text: string, { session, signal }: JudgeSurroundings): Promise<boolean> =>
    text.includes("\\")
    && (await askCatalog(session, "select where current_setting('standard_conforming_strings') = 'off'", signal)).length > 0;

async function reasonsAgainst(surroundings: JudgeSurroundings, first: FoundThings): Promise<string[]> {
    const { session, signal, namesIn } = surroundings;
    const reasons: string[] = [];
    /** The ids of routines that have been examined. */
    const seen = new Set<number>();
    for (let things = first; ;) {
        const named = noNames();
        reasons.push(...(await secretsAmong(surroundings, things)));
        for (const { name, kind, schema } of things.relations) {
            if (kind === "f") {
                reasons.push(`It reads ${asName(`${schema}.${name}`)}, which is outside the database.`);
            }
        }
        let hasMore = false;
        for (const routine of things.routines.filter(({ id }) => !seen.has(id))) {
            const { reason, text } = lookAt(routine);
            const names = text === undefined || (await hasOldTexts(text, surroundings)) ? undefined : await namesIn(text, "pgsql");
            const does = names?.names.find(({ path, isQuoted }) => !isQuoted && path.length === 1 && doing.test(path[0]!));
            if (reason !== undefined) {
                reasons.push(reason);
            } else if (text !== undefined && (!names || does)) {
                reasons.push(
                    `It calls ${asName(routine.name)}, which ${does ? `has ${does.path[0]!.toUpperCase()} in it` : "can't be analysed"}.`,
                );
            } else if (names) {
                addNames(named, names);
                // What it receives and returns is converted to its types.
                named.routines.add(routine.name);
                hasMore = true;
            }
        }
        things.routines.forEach(({ id }) => seen.add(id));
        if (!hasMore || reasons.length > 0) {
            return [...new Set(reasons)];
        }
        if (seen.size > mostRoutines) {
            return ["It leads to more functions than can be checked."];
        }
        things = { ...(await usedByNames(session, named, signal)), columns: undefined };
    }
}

/** The names of settings are enough to judge a SHOW. */
async function judgeShow({ names }: NamesInCode, { session, signal }: JudgeSurroundings): Promise<string[]> {
    const setting = names
        .flatMap(({ path }) => path)
        .join(" ")
        .toLowerCase();
    const isSecret =
        /secret|passw|passphrase|token|key/.test(setting)
        || (/all|conninfo|command/.test(setting) && (await askCatalog(session, inSettings, signal)).length > 0);
    return isSecret ? ["It shows settings, and one of them contains a password."] : [];
}

/** Databases may have custom settings with secrets for programs. The names of such settings contain a dot. */
const secretSetting = /\..*(?:secret|passw|token|key)/i;

const isSetting = (name: string): boolean => /^"?current_setting"?$/i.test(name);

async function readsSecretSetting({ statement, names }: QueryCode, { session, signal }: JudgeSurroundings): Promise<boolean> {
    if (!names.some(({ path }) => path.some(isSetting))) {
        return false;
    }
    const texts = tokensOf(statement, "pgsql")!.flatMap(({ kind, text }) => (kind === "gap" ? [] : [text]));
    for (const [at] of [...texts.entries()].filter(([, text]) => isSetting(text))) {
        const [bracket, name = "", end = ""] = texts.slice(at + 1);
        const isGiven = bracket === "(" && name.startsWith("'") && /^[,)]$/.test(end);
        if (isGiven ? secretSetting.test(name) : (await askCatalog(session, inOwnSettings, signal)).length > 0) {
            return true;
        }
    }
    return false;
}

export const judgePgsql: Judge = async (query, surroundings) => {
    const { session, signal } = surroundings;
    if (query.isShow) {
        return judgeShow(query, surroundings);
    }
    if (await hasOldTexts(query.statement, surroundings)) {
        return ["The server reads backslashes differently (standard_conforming_strings is off)."];
    }
    if (await readsSecretSetting(query, surroundings)) {
        return ["It may read passwords with current_setting."];
    }
    const understood = query.understood && (await usedByQuery(session, query.understood, Object.keys(secrets), signal));
    if (understood) {
        return reasonsAgainst(surroundings, understood);
    }
    // A query that the server can't parse is judged by everything that has one of its names. If all of that is harmless, the query may run,
    // and the server reports what is wrong with it.
    const named = noNames();
    addNames(named, query);
    return reasonsAgainst(surroundings, { ...(await usedByNames(session, named, signal)), columns: undefined });
};
