/*
 * Writes the SQL that drops, changes and comments objects in SQL Server, Oracle, MySQL with
 * MariaDB, and SQLite. For views and programs, `change` starts from the statements that
 * `schemaDdl` gives for the wanted object and turns them into ALTER or CREATE OR REPLACE, or puts
 * a DROP in front. If it returns undefined, the caller has to use `drop` and create the object
 * anew. For SQL Server and Oracle, the object's own comment is left out of these statements, so
 * `comments` must supply what differs. A change that is known to be refused still comes with its
 * statements, and `fails` has the reason.
 */
import { nameInSql, pathInSql, quotedName } from "../../language/sqlNames.ts";
import { calledFunctions, commentText as mssqlComment } from "../ddl/mssqlSchemaDdl.ts";
import { commentText as oracleComment } from "../ddl/oracleTableDdl.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { optionText } from "../ddl/tableDdl.ts";
import { mssqlAltering } from "../metaInfo/mssqlModuleText.ts";
import type { SchemaObject, Sequence } from "../metaInfo/schemaModel.ts";
import type { ObjectWords } from "./objectWords.ts";

const withoutComment = (object: SchemaObject): SchemaObject => ({ ...object, comment: "" });

/**
 * Spaces and comments before the first keyword. They are captured as $1, so that a replacement
 * keeps them, and a "create" inside such a comment isn't taken for the statement's own.
 */
const leading = String.raw`^((?:\s|--[^\n]*(?:\n|$)|/\*[^*]*(?:\*(?!/)[^*]*)*\*/)*)`;

/** Turns "CREATE VIEW" into "CREATE OR REPLACE VIEW". Statements that create nothing stay as they are. */
const createOrReplace = (statement: string): string =>
    statement.replace(new RegExp(String.raw`${leading}create\s+(?!or\s|index|unique)`, "i"), "$1CREATE OR REPLACE ");

function sequenceWords({ options }: Sequence, words: readonly string[]): string {
    return words.map((word) => optionText(options, word)).join("");
}

/** What a function returns: a value, the rows of a query, or a table that it fills. SQL Server can't change one into another. */
const functionForm = (object: SchemaObject): string =>
    "returns" in object && object.returns === "table" ? (/\breturns\s+@/i.test(object.definition) ? "table" : "query") : "value";

export const mssqlObjectWords: ObjectWords = {
    isInTheWay: (object) => "definition" in object && /\bschemabinding\b/i.test(object.definition),
    drop: (object) =>
        `DROP ${object.kind === "other" ? "RULE" : object.kind.toUpperCase()} ${object.kind === "schema" ? nameInSql("mssql", object.name) : pathInSql("mssql", object.schema, object.name)}`,
    change(from, to, { tables }) {
        if (to.kind === "sequence") {
            const words = sequenceWords(to, ["increment by", "minvalue", "maxvalue"]);
            // A missing cache option gives a plain CACHE, which lets SQL Server choose the size.
            // Cycle and cache are always written out, since ALTER SEQUENCE keeps what it doesn't
            // name.
            const kept = "no cache" in to.options ? " NO CACHE" : optionText(to.options, "cache") || " CACHE";
            const rules = `${"cycle" in to.options ? " CYCLE" : " NO CYCLE"}${kept}`;
            return {
                statements: [`ALTER SEQUENCE ${pathInSql("mssql", to.schema, to.name)}${words}${rules}`],
                ...("type" in from && from.type !== to.type && { fails: `SQL Server can't change the type of the sequence ${to.name}.` }),
            };
        }
        // Columns name a user type by its quoted path, so the comparison needs the same form. For
        // other kinds this is false and no table is searched. A type that no column has reaches
        // the `undefined` below and is dropped and recreated.
        const typed = to.kind === "type" && `${quotedName("mssql", from.schema)}.${quotedName("mssql", from.name)}`;
        const owner = typed && tables.find(({ columns }) => columns.some(({ type }) => type === typed));
        if (owner) {
            return {
                statements: [mssqlObjectWords.drop(from), ...schemaDdl("mssql", [withoutComment(to)]).statements],
                fails: `SQL Server can't change the type ${to.name} while columns of ${owner.name} have it.`,
            };
        }
        const isProgram = ["view", "function", "procedure", "trigger"].includes(to.kind);
        if (!isProgram || functionForm(from) !== functionForm(to)) {
            return undefined;
        }
        // The option "enabled" is present while a trigger is off, whatever its name suggests. If
        // only the old trigger has it, a separate statement turns the new one on.
        const isOnAgain = to.kind === "trigger" && "enabled" in from.options && !("enabled" in to.options);
        const user = to.kind === "function" && tables.find((table) => calledFunctions(table, [from]).length > 0);
        return {
            disturbsUsers: true,
            ...(user && { fails: `SQL Server refuses this while a check, a default or a computed column of ${user.name} calls it.` }),
            statements: [
                ...schemaDdl("mssql", [withoutComment(to)]).statements.map(mssqlAltering),
                ...(isOnAgain
                    ? [`ENABLE TRIGGER ${pathInSql("mssql", to.schema, to.name)} ON ${pathInSql("mssql", to.schema, to.signature)}`]
                    : []),
            ],
        };
    },
    comments: (from, to) => (from.comment === to.comment ? [] : [mssqlComment(to, from.comment, to.comment)]),
};

const oracleName = String.raw`(?:"[^"]+"|[\w$#]+)`;
/**
 * Finds the place for FORCE: "CREATE OR REPLACE TYPE S.T AS OBJECT" becomes "CREATE OR REPLACE
 * TYPE S.T FORCE AS OBJECT". It expects CREATE OR REPLACE at the very start, so `createOrReplace`
 * must run first. The first lookahead after the name stops the match from ending inside it.
 * Without that, "T1 FORCE" would match as far as "T" and become "T FORCE1 FORCE".
 */
const typeHead = new RegExp(
    String.raw`^(create or replace\s+type\s+(?!body\b)${oracleName}(?:\s*\.\s*${oracleName})?)(?![\w$#.])(?!\s+force\b)`,
    "i",
);

const replacements = (object: SchemaObject): string[] => schemaDdl("oracle", [withoutComment(object)]).statements.map(createOrReplace);

export const oracleObjectWords: ObjectWords = {
    // Oracle recompiles dependent objects when they are used.
    isInTheWay: () => false,
    drop: (object) => `DROP ${object.kind.toUpperCase()} ${pathInSql("oracle", object.schema, object.name)}`,
    change(from, to, { tables, triggersOf }) {
        if (to.kind === "sequence") {
            // Without the option, the step is written as 1. If the old sequence had 10 and the new
            // one has none, leaving it out would keep 10.
            const words = `${sequenceWords(to, ["minvalue", "maxvalue"])} INCREMENT BY ${to.options["increment by"] ?? 1}`;
            const { cache } = to.options;
            // "0" is a non-empty string and would otherwise become CACHE 0, so it is tested first.
            const kept = cache === "0" ? " NOCACHE" : cache ? ` CACHE ${cache}` : "";
            const rules = `${"cycle" in to.options ? " CYCLE" : " NOCYCLE"}${"order" in to.options ? " ORDER" : " NOORDER"}`;
            return { statements: [`ALTER SEQUENCE ${pathInSql("oracle", to.schema, to.name)}${words}${rules}${kept}`] };
        }
        if (to.kind === "materialized view") {
            return undefined;
        }
        const isOnAgain = to.kind === "trigger" && "enabled" in from.options && !("enabled" in to.options);
        const [before, all] = [replacements(from), replacements(to)];
        // A specification isn't replaced because of its body, since everything that uses it would have to be compiled again.
        const isOnlyBody = (to.kind === "package" || to.kind === "type") && all[0] === before[0];
        // The first statement is the specification, the second the body. From [spec, old body] to
        // [spec, new body], only the new body runs. If a package just loses its body, nothing is
        // left here and DROP PACKAGE BODY is the only statement.
        const changed = isOnlyBody ? all.slice(1) : all;
        const losesBody = to.kind === "package" && all.length < before.length;
        // They are dropped when the view is replaced, and so are its comments. Those of its columns are among the replacements.
        const triggers = to.kind === "view" ? triggersOf(from) : [];
        const lost = triggers.filter((trigger) => "definition" in trigger && trigger.definition === "").map(({ name }) => name);
        // A body doesn't match `typeHead`, so a change of the body alone looks for no columns.
        // Types are compared as plain SCHEMA.NAME here, without the quotes that SQL Server's need.
        const owner =
            changed.some((sql) => typeHead.test(sql))
            && tables.find(({ columns }) => columns.some(({ type }) => type === `${from.schema}.${from.name}`));
        return {
            ...(owner && { fails: `Oracle can't change the type ${to.name} while columns of ${owner.name} have it.` }),
            ...(lost.length > 0 && { loses: `Replacing the view drops ${lost.join(", ")}, and your login can't read the text.` }),
            statements: [
                // Without FORCE, a type can't be changed while other types use it.
                ...changed.map((sql) => sql.replace(typeHead, "$1 FORCE")),
                ...(losesBody ? [`DROP PACKAGE BODY ${pathInSql("oracle", to.schema, to.name)}`] : []),
                ...(isOnAgain ? [`ALTER TRIGGER ${pathInSql("oracle", to.schema, to.name)} ENABLE`] : []),
                ...triggers.flatMap(replacements),
                ...(to.kind === "view" && to.comment !== "" && to.comment === from.comment
                    ? [oracleComment(to, undefined, to.comment)]
                    : []),
            ],
        };
    },
    comments(from, to) {
        if (!("columns" in from && "columns" in to)) {
            return [];
        }
        // A column that the old object lacks counts as having no comment, so it gets a statement
        // only if its new comment isn't empty. Columns that only the old object has get none.
        const known = new Map(from.columns.map(({ name, comment }) => [name, comment]));
        return [
            ...(from.comment === to.comment ? [] : [oracleComment(to, undefined, to.comment)]),
            ...to.columns
                .filter(({ name, comment }) => comment !== (known.get(name) ?? ""))
                .map(({ name, comment }) => oracleComment(to, name, comment)),
        ];
    },
};

export const mysqlObjectWords: ObjectWords = {
    isInTheWay: () => false,
    drop: (object) => `DROP ${object.kind.toUpperCase()} ${nameInSql("mysql", object.name)}`,
    change(_, to, { version }) {
        if (to.kind === "sequence") {
            // Turns the sequence's own CREATE text into the change: "CREATE SEQUENCE s cache 1000
            // ENGINE=InnoDB" becomes "ALTER SEQUENCE s cache 1000". Whatever follows the engine on
            // that line goes too.
            const words = (to.options.definition ?? "").replace(/^create sequence/i, "ALTER SEQUENCE").replace(/ engine=\w+.*$/i, "");
            return { statements: [words] };
        }
        const { statements } = schemaDdl("mysql", [to]);
        if (to.kind === "view" || /mariadb/i.test(version)) {
            return { statements: statements.map(createOrReplace) };
        }
        // MySQL, unlike MariaDB, can only replace views. Others are dropped just before they are created, because the server can't roll that
        // back: if another statement of the script fails, nothing is missing.
        return { statements: statements.flatMap((sql) => (/^create\b/i.test(sql) ? [mysqlObjectWords.drop(to), sql] : sql)) };
    },
    // The comments are part of the texts.
    comments: () => [],
};

export const sqliteObjectWords: ObjectWords = {
    // SQLite can't drop a column while a view or a trigger names something that doesn't exist.
    isInTheWay: () => true,
    drop: (object) => `DROP ${object.kind.toUpperCase()} ${nameInSql("sqlite", object.name)}`,
    // SQLite has neither ALTER VIEW nor CREATE OR REPLACE, so a changed view or trigger is always
    // dropped and recreated.
    change: () => undefined,
    comments: () => [],
};
