import { quotedName } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { mysqlQueries } from "../mysqlQueries.ts";
import {
    describe,
    noOptions,
    objectKey,
    optionsOf,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type ForeignKey,
    type Index,
    type Parameter,
    type Routine,
    type SchemaObject,
    type Table,
    type View,
} from "./schemaModel.ts";

const quote = (name: string): string => quotedName("mysql", name);
const when = (condition: boolean, text = ""): string | false => condition && text;

/** The server writes the database's name before others; a database of the same structure must give the same text. */
const withoutDatabase = (text: string, database: string): string =>
    text.replaceAll(/'(?:[^'\\]|\\.|'')*'|`(?:[^`]|``)*`\.?/gs, (token) => (token === `${quote(database)}.` ? "" : token));

/** "row_format=COMPRESSED key_block_size=8" */
const settingsOf = (text: string): Record<string, string> =>
    Object.fromEntries([...text.matchAll(/(\S+?)=(\S+)/g)].map(([, name, value]) => [name, value]));

/** What happens without being asked for. */
const actionOf = (rule = ""): string => (rule === "RESTRICT" || rule === "NO ACTION" ? "" : rule.toLowerCase());

interface Created {
    text: string;
    /** How the server read the text when it was made. */
    mode: string;
}

/** Which column of `SHOW CREATE` has the text. */
const textColumns = { table: 1, view: 1, sequence: 1, function: 2, procedure: 2, trigger: 2, event: 3 };

type Rows = Awaited<ReturnType<typeof askCatalogAll<typeof mysqlQueries>>>;

/** MariaDB writes defaults as expressions, MySQL as bare values unless they are marked. */
function defaultOf({ default: text, extra, plainType }: Rows["columns"][number], isMariadb: boolean): string {
    const isText = /char|text|enum|set|date|time|json/.test(plainType) && !/^current_timestamp/i.test(text);
    return isMariadb || !isText || extra.includes("DEFAULT_GENERATED") ? text : quotedText("mysql", text);
}

/** All that the server tells of the session's database. Without definitions it takes no question for each view and routine. */
export async function readMysqlSchema(ask: AskRows, withDefinitions = true): Promise<DatabaseSchema> {
    // In seconds: somebody's open change of a table would keep us waiting as long as it stands.
    await ask({ text: "set session lock_wait_timeout = 5" });
    const [[, version = ""] = []] = (await ask({ text: mysqlQueries.database.text })) as string[][];
    const isMariadb = /mariadb/i.test(version);
    const { mariadbChecks, mariadbIndexes, databases: _databases, names: _names, ...queries } = mysqlQueries;
    const rows = await askCatalogAll(ask, {
        ...queries,
        ...(isMariadb && { checks: mariadbChecks, indexes: mariadbIndexes }),
    });
    const [{ name: database = "", collation: databaseCollation = "" } = {}] = rows.database;
    const inner = (text: string): string => withoutDatabase(text, database);
    /** MySQL puts a backslash before each quote of an expression, and before each backslash. */
    const expressionText = (text: string): string => inner(isMariadb ? text : text.replaceAll(/\\(.)/gs, "$1"));

    const objects: SchemaObject[] = [];
    const add = <Kind extends SchemaObject>(object: Kind): Kind => {
        objects.push(object);
        return object;
    };

    /** Whoever may not see a text gets an error or nothing: the object stays, without it. */
    async function created(kind: keyof typeof textColumns, name: string): Promise<Created> {
        if (!withDefinitions) {
            return { text: "", mode: "" };
        }
        const [row = []] = await ask({ text: `show create ${kind} ${quote(name)}` }).catch(() => []);
        const text = String(row[textColumns[kind]] ?? "")
            .replace(/^CREATE (ALGORITHM=\w+ )?DEFINER=\S+ /, "CREATE $1")
            .replace("ALGORITHM=UNDEFINED ", "");
        return { text: inner(text), mode: String(row[1] ?? "") };
    }

    const isPeriod = /^`[^`]+` < `[^`]+`$/;
    /** Nothing but their text tells periods, versions and partitions. */
    const special = new Set(rows.checks.filter(({ expression }) => isPeriod.test(expression)).map(({ table }) => table));

    const relations = new Map<string, Table | View>();
    const collations = new Map<string, string>();
    for (const { name, type, engine, collation, options, comment } of rows.tables) {
        collations.set(name, collation);
        if (type === "SEQUENCE") {
            const { text } = await created("sequence", name);
            add({ ...describe("sequence", "", name, { options: optionsOf({ definition: text || undefined }) }), type: "bigint" });
        } else if (type === "VIEW" || type === "SYSTEM VIEW") {
            const { text } = await created("view", name);
            relations.set(name, add({ ...describe("view", "", name), columns: [], indexes: [], definition: text }));
        } else {
            const isSpecial = special.has(name) || type === "SYSTEM VERSIONED" || options.includes("partitioned");
            const { text } = isSpecial ? await created("table", name) : { text: "" };
            const described = {
                comment,
                options: optionsOf({
                    engine: when(engine !== "InnoDB", engine),
                    collate: collation || undefined,
                    definition: text.replace(/ AUTO_INCREMENT=\d+/, "") || undefined,
                    ...settingsOf(options),
                }),
            };
            relations.set(name, add({ ...describe("table", "", name, described), columns: [], indexes: [], foreignKeys: [], checks: [] }));
        }
    }

    const columnChecks = new Map(
        rows.checks.filter(({ level }) => level === "Column").map(({ table, name, expression }) => [`${table} ${name}`, expression]),
    );
    for (const row of rows.columns) {
        const extra = row.extra.toLowerCase();
        const isNullable = row.isNullable === "YES";
        const hasDefault = row.hasDefault === "1" && !(row.default === "NULL" && isNullable);
        let value: ColumnValue = hasDefault
            ? { from: "default", expression: (extra.includes("default_generated") ? expressionText : inner)(defaultOf(row, isMariadb)) }
            : { from: "nothing" };
        if (row.expression) {
            value = { from: "expression", expression: expressionText(row.expression), stored: extra.includes("stored") };
        } else if (extra.includes("auto_increment")) {
            value = { from: "identity", always: false, options: noOptions };
        } else if (hasDefault && /binary|blob/.test(row.plainType) && /^x?'/i.test(row.default)) {
            // The catalog gives such a default as broken text; the server tells it of an empty table, too.
            const text = `select hex(default(t.${quote(row.name)})) from (select 1) one left join ${quote(row.table)} t on false`;
            const [[digits] = []] = await ask({ text });
            value = { from: "default", expression: `x'${String(digits)}'` };
        }
        const differs = row.collation !== "" && row.collation !== collations.get(row.table);
        const column: Column = {
            name: row.name,
            type: row.type,
            nullable: isNullable,
            value,
            comment: row.comment,
            options: optionsOf({
                "character set": when(differs, row.characterSet),
                collate: when(differs, row.collation),
                "on update": /on update (.*?)(?:,|$)/.exec(extra)?.[1],
                invisible: when(extra.includes("invisible")),
                check: columnChecks.get(`${row.table} ${row.name}`),
            }),
        };
        relations.get(row.table)?.columns.push(column);
    }

    for (const row of rows.indexes) {
        const owner = relations.get(row.table);
        let index = owner?.indexes.at(-1);
        if (index?.name !== row.name) {
            const role: Index["role"] = row.name === "PRIMARY" ? "primary key" : row.isNotUnique === "0" ? "unique key" : "index";
            index = {
                name: row.name,
                // The server takes the first column's name, and numbers those that are taken.
                named: row.name !== "PRIMARY" && !(row.column && row.name.startsWith(row.column)),
                role,
                parts: [],
                options: optionsOf({
                    using: when(row.method !== "BTREE", row.method),
                    comment: row.comment || undefined,
                    [isMariadb ? "ignored" : "invisible"]: when(row.isIgnored === "YES"),
                }),
            };
            owner?.indexes.push(index);
        }
        index.parts.push({
            column: row.column || expressionText(row.expression),
            isExpression: row.column === "",
            descending: row.order === "D",
            options: optionsOf({ length: when(row.length !== "" && row.method !== "SPATIAL", row.length) }),
        });
    }

    const references = new Map(rows.references.map((reference) => [`${reference.table} ${reference.name}`, reference]));
    for (const { table, name, column, otherDatabase, target, targetColumn } of rows.foreignKeys) {
        const keys = (relations.get(table) as Table).foreignKeys;
        let key = keys.at(-1);
        if (key?.name !== name) {
            const rules = references.get(`${table} ${name}`);
            key = {
                name,
                named: !/_ibfk_\d+$/.test(name),
                options: noOptions,
                columns: [],
                targetSchema: otherDatabase,
                targetTable: target,
                targetColumns: [],
                onDelete: actionOf(rules?.onDelete),
                onUpdate: actionOf(rules?.onUpdate),
            } satisfies ForeignKey;
            keys.push(key);
        }
        key.columns.push(column);
        key.targetColumns.push(targetColumn);
    }
    for (const { table, name, expression, level } of rows.checks) {
        const owner = relations.get(table);
        if (level !== "Column" && owner?.kind === "table") {
            const named = !/^CONSTRAINT_\d+$|_chk_\d+$/.test(name);
            owner.checks.push({ name, named, expression: expressionText(expression), options: noOptions });
        }
    }

    for (const { name, type, comment } of rows.routines) {
        const kind = type === "FUNCTION" ? "function" : "procedure";
        const own = rows.parameters.filter(({ routine, routineType }) => routine === name && routineType === type);
        const { text, mode } = await created(kind, name);
        const routine: Routine = {
            ...describe(kind, "", name, { comment, options: optionsOf({ "sql mode": mode || undefined }) }),
            parameters: own
                .filter(({ position }) => position !== "0")
                .map((parameter) => ({
                    name: parameter.name,
                    type: parameter.type,
                    mode: (parameter.mode || "in").toLowerCase() as Parameter["mode"],
                    optional: false,
                })),
            returns: own.find(({ position }) => position === "0")?.type ?? "",
            definition: text,
        };
        add(routine);
    }
    for (const { name, table } of rows.triggers) {
        const { text, mode } = await created("trigger", name);
        // The order of the list is that of the triggers.
        const definition = text.replace(/ (?:precedes|follows) (?:`[^`]+`|\S+)/i, "");
        const options = optionsOf({ "sql mode": mode || undefined });
        add({ ...describe("trigger", "", name, { options, signature: table }), table, definition });
    }
    for (const { name } of rows.events) {
        const { text, mode } = await created("event", name);
        add({ ...describe("event", "", name, { options: optionsOf({ "sql mode": mode || undefined }) }), definition: text });
    }

    // The server quotes every name in a view, so what it needs shows without a parser. An alias may add one too many.
    const functions = new Set(rows.routines.filter(({ type }) => type === "FUNCTION").map(({ name }) => name));
    for (const view of objects) {
        if (view.kind === "view") {
            const code = view.definition.replaceAll(/'(?:[^'\\]|\\.|'')*'/gs, "''");
            const names = new Set([...code.matchAll(/`((?:[^`]|``)*)`/g)].map(([, name = ""]) => name.replaceAll("``", "`")));
            for (const name of names) {
                const kind = relations.get(name)?.kind ?? (functions.has(name) ? "function" : undefined);
                if (kind && name !== view.name) {
                    view.needs.push(objectKey({ kind, schema: "", name, signature: "" }));
                }
            }
            view.needs.sort();
        }
    }
    return { engine: "mysql", version, options: { collate: databaseCollation }, objects };
}
