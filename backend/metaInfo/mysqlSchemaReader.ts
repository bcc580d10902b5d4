import { isUtf8 } from "node:buffer";
import { quotedName } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { mysqlQueries } from "../mysqlQueries.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell } from "../sessions/engineSession.ts";
import { lockTimeout } from "./askSession.ts";
import { grouped } from "./foundObjects.ts";
import {
    describe,
    noOptions,
    objectKey,
    optionsOf,
    when,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type Index,
    type Options,
    type Parameter,
    type SchemaObject,
    type Table,
    type View,
} from "./schemaModel.ts";
import { withoutDatabase } from "./withoutDatabase.ts";

const quote = (name: string): string => quotedName("mysql", name);

const escapes: Record<string, string> = { 0: "\0", n: "\n", r: "\r", t: "\t", b: "\b", Z: "\x1a" };
const unescaped = (text: string): string =>
    text.replaceAll(/''|\\([^])/g, (_, letter: string | undefined) => (letter === undefined ? "'" : (escapes[letter] ?? letter)));

/** MySQL returns the bytes of an expression as if each were a character: "Größe" becomes "GrÃ¶Ã\x9fe". */
function fromBytes(text: string): string {
    const bytes = Buffer.from(text, "latin1");
    return bytes.toString("latin1") === text && isUtf8(bytes) ? bytes.toString() : text;
}

/** Parses texts such as "row_format=COMPRESSED KEY_BLOCK_SIZE=8". */
const settingsOf = (text: string): Record<string, string> =>
    Object.fromEntries([...text.matchAll(/(\S+?)=(\S+)/g)].map(([, name = "", value = ""]) => [name.toLowerCase(), value]));

/** Both are the default. */
const actionOf = (rule = ""): string => (rule === "RESTRICT" || rule === "NO ACTION" ? "" : rule.toLowerCase());

export const showCreate = (kind: string, name: string): string => `show create ${kind} ${quote(name)}`;

const definerIn = /^CREATE (ALGORITHM=\w+ )?DEFINER=((?:`[^`]*`|'[^']*'|[^\s`'])+) /;

interface Created {
    text: string;
    /** The SQL mode with which the object was created, and the account with whose rights it runs. */
    options: Options;
}

/** The column of the `SHOW CREATE` result that contains the text. */
export const textColumns = { table: 1, view: 1, sequence: 1, function: 2, procedure: 2, trigger: 2, event: 3 };

async function askAll(ask: AskRows) {
    const { databases: _databases, names: _names, ...queries } = mysqlQueries;
    return askCatalogAll(ask, queries);
}

type Rows = Awaited<ReturnType<typeof askAll>>;

/** MariaDB writes defaults as expressions. MySQL writes plain values, unless they are marked as expressions. */
function defaultOf({ default: text, extra, plainType }: Rows["columns"][number], isMariadb: boolean): string {
    const isText = /char|text|enum|set|date|time|json/.test(plainType) && !/^current_timestamp/i.test(text);
    return isMariadb || !isText || extra.includes("DEFAULT_GENERATED") ? text : quotedText("mysql", text);
}

/** A default that consists of bytes. Neither server's catalog has all of them. */
const isBinaryDefault = ({ hasDefault, plainType, extra, default: text }: Rows["columns"][number], isMariadb: boolean): boolean =>
    hasDefault === "1" && /binary|blob/.test(plainType) && (isMariadb ? /^x?'/i.test(text) : !extra.includes("DEFAULT_GENERATED"));

/** The part of a trigger's head that names its neighbour. The same words in the body belong to the user. */
const triggerOrder = /^((?:(?!\bfor\s+each\s+row\b).)*\bfor\s+each\s+row)\s+(?:precedes|follows)\s+(?:`(?:[^`]|``)+`|[^\s`]+)/is;

const isPeriod = /^`[^`]+` < `[^`]+`$/;

/** Builds the objects from the catalog's rows, one kind after another, since later kinds refer to earlier ones. */
class MysqlStructure {
    private readonly ask: AskRows;
    private readonly rows: Rows;
    private readonly isMariadb: boolean;
    private readonly withDefinitions: boolean;
    private readonly database: string;
    private readonly objects: SchemaObject[] = [];
    /** Results that have already arrived, by their queries. */
    private readonly texts = new Map<string, Cell[][]>();
    /** By name. */
    private readonly relations = new Map<string, Table | View>();

    constructor(ask: AskRows, rows: Rows, isMariadb: boolean, withDefinitions: boolean) {
        this.ask = ask;
        this.rows = rows;
        this.isMariadb = isMariadb;
        this.withDefinitions = withDefinitions;
        this.database = rows.database[0]?.name ?? "";
    }

    async read(): Promise<SchemaObject[]> {
        await this.readTexts();
        await this.addRelations();
        await this.addColumns();
        this.addIndexes();
        await this.addIndexSettings();
        this.addForeignKeys();
        this.addChecks();
        await this.addRoutines();
        await this.addTriggers();
        await this.addEvents();
        this.addNeeds();
        return this.objects;
    }

    private add<Kind extends SchemaObject>(object: Kind): Kind {
        this.objects.push(object);
        return object;
    }

    private inner(text: string): string {
        return withoutDatabase(text, this.database);
    }

    /** MySQL puts a backslash before each quote and each backslash of an expression. */
    private expressionText(text: string): string {
        return this.inner(this.isMariadb ? text : fromBytes(text).replaceAll(/\\(.)/gs, "$1"));
    }

    /** Reads the texts of all objects of a kind at once, if the session supports that. */
    private async readTexts(): Promise<void> {
        const { tables, routines, triggers, events } = this.rows;
        const kinds: Record<string, string> = { SEQUENCE: "sequence", VIEW: "view", FUNCTION: "function", PROCEDURE: "procedure" };
        const asked = [
            ...[...tables, ...routines].flatMap(({ type, name }) => (kinds[type] ? showCreate(kinds[type], name) : [])),
            ...triggers.map(({ name }) => showCreate("trigger", name)),
            ...events.map(({ name }) => showCreate("event", name)),
            ...this.tablesToShow().map((name) => showCreate("table", name)),
        ];
        const answers = this.withDefinitions && asked.length > 0 ? await this.ask.each?.(asked) : undefined;
        answers?.forEach((rows, at) => this.texts.set(asked[at]!, rows ?? []));
    }

    /** A login without the right to see a text gets an error or an empty result. The object is then kept without its text. */
    private async created(kind: keyof typeof textColumns, name: string): Promise<Created> {
        if (!this.withDefinitions) {
            return { text: "", options: noOptions };
        }
        const question = showCreate(kind, name);
        const answer =
            this.texts.get(question)
            ?? (await this.ask({ text: question }).catch((error: unknown) => {
                // After a lost session or a cancellation, all other texts would be missing, too, so the read fails. A locked table isn't a
                // refusal either.
                if (error instanceof StatementError && error.code !== lockTimeout) {
                    return [];
                }
                throw error;
            }));
        const [row = []] = answer;
        const text = String(row[textColumns[kind]] ?? "");
        const [, , definer] = definerIn.exec(text) ?? [];
        // MySQL 8 refuses this mode, which only matters for GRANT. Older servers and MariaDB report it for most programs.
        const mode = String(row[1] ?? "").replace(/,NO_AUTO_CREATE_USER\b|^NO_AUTO_CREATE_USER(?:,|$)/, "");
        return {
            // The definer may not exist on another server.
            text: this.inner(text.replace(definerIn, "CREATE $1").replace("ALGORITHM=UNDEFINED ", "")),
            options: optionsOf({ "sql mode": (kind !== "view" && mode) || undefined, definer }),
        };
    }

    /** Tables, views and sequences, which the server returns in one list. */
    private async addRelations(): Promise<void> {
        /** Periods, versioning and partitions only appear in the table's text. */
        const special = new Set(this.rows.checks.filter(({ expression }) => isPeriod.test(expression)).map(({ table }) => table));
        for (const { name, type, engine, collation, options, comment } of this.rows.tables) {
            if (type === "SEQUENCE") {
                const { text } = await this.created("sequence", name);
                this.add({ ...describe("sequence", "", name, { options: optionsOf({ definition: text || undefined }) }), type: "bigint" });
            } else if (type === "VIEW" || type === "SYSTEM VIEW") {
                const { text, options: own } = await this.created("view", name);
                this.relations.set(
                    name,
                    this.add({ ...describe("view", "", name, { options: own }), columns: [], indexes: [], definition: text }),
                );
            } else {
                const isSpecial = special.has(name) || type === "SYSTEM VERSIONED" || options.includes("partitioned");
                const { text } = isSpecial ? await this.created("table", name) : { text: "" };
                const described = {
                    comment,
                    options: optionsOf({
                        engine: when(engine !== "InnoDB", engine),
                        collate: collation || undefined,
                        definition: text.replace(/ AUTO_INCREMENT=\d+/, "") || undefined,
                        // These are the defaults of the engine, so only other values are kept. The server reports the second option only
                        // after a table has been changed.
                        ...settingsOf(
                            options.replaceAll(engine === "Aria" ? /\b(?:transactional|page_checksum)=1\b/gi : /\btransactional=1\b/gi, ""),
                        ),
                    }),
                };
                const parts = { columns: [], indexes: [], foreignKeys: [], checks: [] };
                this.relations.set(name, this.add({ ...describe("table", "", name, described), ...parts }));
            }
        }
    }

    /** The checks that are defined with columns, by table and column. */
    private async columnChecks(): Promise<Map<string, string>> {
        const checks = new Map<string, string>();
        const columns = new Set(this.rows.columns.map(({ table, name }) => `${table} ${name}`));
        const ofColumns = this.rows.checks.filter(({ level }) => level === "Column");
        for (const [table, own] of grouped(ofColumns, (check) => check.table)) {
            // After a column is renamed, the catalog still lists its checks under the old name. The table's own text is correct.
            const isRenamed = own.some(({ name, expression }) => !columns.has(`${table} ${name}`) || !expression.includes(quote(name)));
            const { text } = isRenamed ? await this.created("table", table) : { text: "" };
            for (const { name, expression } of text === "" ? own : []) {
                checks.set(`${table} ${name}`, expression);
            }
            for (const line of text.split("\n")) {
                const [, column = ""] = /^ *`((?:[^`]|``)+)`/.exec(line) ?? [];
                const found = own.find(({ expression }) => line.replace(/,$/, "").endsWith(` CHECK (${expression})`));
                if (column !== "" && found) {
                    checks.set(`${table} ${column.replaceAll("``", "`")}`, found.expression);
                }
            }
        }
        return checks;
    }

    private async addColumns(): Promise<void> {
        const collations = new Map(this.rows.tables.map(({ name, collation }) => [name, collation]));
        const columnChecks = await this.columnChecks();
        for (const row of this.rows.columns) {
            const extra = row.extra.toLowerCase();
            const differs = row.collation !== "" && row.collation !== collations.get(row.table);
            const column: Column = {
                name: row.name,
                type: row.type,
                nullable: row.isNullable === "YES",
                value: await this.columnValue(row),
                comment: row.comment,
                options: optionsOf({
                    "character set": when(differs, row.characterSet),
                    collate: when(differs, row.collation),
                    "on update": /on update (\w+(?:\(\d*\))?)/.exec(extra)?.[1],
                    invisible: when(extra.includes("invisible")),
                    srid: row.srid || undefined,
                    check: columnChecks.get(`${row.table} ${row.name}`),
                }),
            };
            this.relations.get(row.table)?.columns.push(column);
        }
    }

    private async columnValue(row: Rows["columns"][number]): Promise<ColumnValue> {
        const extra = row.extra.toLowerCase();
        if (row.expression) {
            return { from: "expression", expression: this.expressionText(row.expression), stored: extra.includes("stored") };
        }
        if (extra.includes("auto_increment")) {
            return { from: "identity", always: false, options: noOptions };
        }
        if (row.hasDefault !== "1" || (this.isMariadb && row.default === "NULL" && row.isNullable === "YES")) {
            return { from: "nothing" };
        }
        if (isBinaryDefault(row, this.isMariadb)) {
            const digits = this.isMariadb ? await this.binaryDefault(row) : await this.mysqlBinaryDefault(row);
            return { from: "default", expression: `x'${digits}'` };
        }
        const expression = defaultOf(row, this.isMariadb);
        return {
            from: "default",
            expression: extra.includes("default_generated") ? this.expressionText(expression) : this.inner(expression),
        };
    }

    /**
     * The hexadecimal digits of a binary default. The catalog writes it as a text, with a question mark for each byte that isn't a letter.
     */
    private async binaryDefault({ table, name, isNullable, default: written }: Rows["columns"][number]): Promise<string> {
        const fromText = Buffer.from(unescaped(written.replace(/^'|'$/g, "")), "latin1")
            .toString("hex")
            .toUpperCase();
        if (/^x/i.test(written) || (isNullable !== "YES" && !written.includes("?"))) {
            return /^x'(.*)'$/i.exec(written)?.[1]?.toUpperCase() ?? fromText;
        }
        // For an empty table, the server only returns the defaults of columns that may be NULL.
        const from = isNullable === "YES" ? `(select 1) one left join ${quote(table)} t on false` : `${quote(table)} t limit 1`;
        const [[digits] = []] = await this.ask({ text: `select hex(default(t.${quote(name)})) from ${from}` });
        return typeof digits === "string" ? digits : fromText;
    }

    /** The catalog's text ends at the first byte 0. The table's text has them all, as 0x00FF or as a text. */
    private async mysqlBinaryDefault({ table, name, default: written }: Rows["columns"][number]): Promise<string> {
        const { text } = await this.created("table", table);
        const line = text.split("\n").find((own) => own.trimStart().startsWith(`${quote(name)} `)) ?? "";
        const [, value = /^0x/i.test(written) ? written : quotedText("mysql", written)] =
            / DEFAULT (0x[\dA-F]*|'(?:[^'\\]|''|\\.)*')/.exec(line) ?? [];
        return /^0x/i.test(value)
            ? value.slice(2).toUpperCase()
            : Buffer.from(unescaped(value.slice(1, -1)))
                  .toString("hex")
                  .toUpperCase();
    }

    /** Each row is one part of an index. */
    private addIndexes(): void {
        for (const row of this.rows.indexes) {
            const owner = this.relations.get(row.table);
            let index = owner?.indexes.at(-1);
            if (index?.name !== row.name) {
                const role: Index["role"] = row.name === "PRIMARY" ? "primary key" : row.isNotUnique === "0" ? "unique key" : "index";
                index = {
                    name: row.name,
                    // The server generates names by fixed rules, so scripts rely on them, too.
                    named: true,
                    role,
                    parts: [],
                    options: optionsOf({
                        using: when(row.method !== (owner?.options.engine === "MEMORY" ? "HASH" : "BTREE"), row.method),
                        comment: row.comment || undefined,
                        [this.isMariadb ? "ignored" : "invisible"]: when(row.isIgnored === "YES"),
                    }),
                };
                owner?.indexes.push(index);
            }
            index.parts.push({
                column: row.column || this.expressionText(row.expression),
                isExpression: row.column === "",
                descending: row.order === "D",
                options: optionsOf({ length: when(row.length !== "" && row.method !== "SPATIAL", row.length) }),
            });
        }
    }

    /** The tables with indexes whose settings only the table's text shows: full-text ones in MySQL, and vector ones in MariaDB. */
    private tablesWithSettings(): string[] {
        const wanted = this.isMariadb ? "VECTOR" : "FULLTEXT";
        return [...new Set(this.rows.indexes.flatMap(({ table, method }) => (method === wanted ? table : [])))];
    }

    /** Tables whose own text has something that the catalog doesn't have. */
    private tablesToShow(): string[] {
        const ofBytes = this.rows.columns.flatMap((column) => (!this.isMariadb && isBinaryDefault(column, false) ? column.table : []));
        return [...new Set([...this.tablesWithSettings(), ...ofBytes])];
    }

    /** For Chinese and Japanese, no word would be found without its parser. */
    private async addIndexSettings(): Promise<void> {
        for (const table of this.tablesWithSettings()) {
            const { text } = await this.created("table", table);
            const keys = /^ *(?:FULLTEXT|VECTOR) KEY `((?:[^`]|``)+)`(?:.* WITH PARSER `(\w+)`| \([^)]*\)((?: `\w+`='\w+')+))/gm;
            for (const [, name, parser, settings] of text.matchAll(keys)) {
                // Somebody may have just created another index.
                const index = this.relations.get(table)?.indexes.find((own) => quote(own.name) === `\`${name}\``);
                if (index) {
                    index.options = { ...index.options, ...optionsOf({ "with parser": parser, vector: settings?.trim() }) };
                }
            }
        }
    }

    /** Each row is one column of a key. */
    private addForeignKeys(): void {
        const references = new Map(this.rows.references.map((reference) => [`${reference.table} ${reference.name}`, reference]));
        for (const { table, name, column, otherDatabase, target, targetColumn } of this.rows.foreignKeys) {
            const owner = this.relations.get(table);
            if (owner?.kind !== "table") {
                // The foreign key was created while the catalog was being read.
                continue;
            }
            let key = owner.foreignKeys.at(-1);
            if (key?.name !== name) {
                const rules = references.get(`${table} ${name}`);
                key = {
                    name,
                    named: true,
                    options: noOptions,
                    columns: [],
                    targetSchema: otherDatabase,
                    targetTable: target,
                    targetColumns: [],
                    onDelete: actionOf(rules?.onDelete),
                    onUpdate: actionOf(rules?.onUpdate),
                };
                owner.foreignKeys.push(key);
            }
            key.columns.push(column);
            key.targetColumns.push(targetColumn);
        }
    }

    /** Adds the table's checks. Those of columns are stored with their columns. */
    private addChecks(): void {
        // MySQL returns them in any order.
        const checks = this.isMariadb ? this.rows.checks : this.rows.checks.toSorted((one, other) => (one.name < other.name ? -1 : 1));
        for (const { table, name, expression, level } of checks) {
            const owner = this.relations.get(table);
            if (level !== "Column" && owner?.kind === "table") {
                const options = optionsOf({ "not enforced": when(level === "Not enforced") });
                owner.checks.push({ name, named: true, expression: this.expressionText(expression), options });
            }
        }
    }

    private async addRoutines(): Promise<void> {
        const parameters = grouped(this.rows.parameters, ({ routine, routineType }) => `${routineType} ${routine}`);
        for (const { name, type, comment } of this.rows.routines) {
            const kind = type === "FUNCTION" ? "function" : "procedure";
            const own = parameters.get(`${type} ${name}`) ?? [];
            const { text, options } = await this.created(kind, name);
            this.add({
                ...describe(kind, "", name, { comment, options }),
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
            });
        }
    }

    private async addTriggers(): Promise<void> {
        for (const { name, table } of this.rows.triggers) {
            const { text, options } = await this.created("trigger", name);
            // The list has the triggers in the order in which they run.
            const definition = text.replace(triggerOrder, "$1");
            this.add({ ...describe("trigger", "", name, { options, signature: table }), table, definition });
        }
    }

    private async addEvents(): Promise<void> {
        for (const { name } of this.rows.events) {
            const { text, options } = await this.created("event", name);
            this.add({ ...describe("event", "", name, { options }), definition: text });
        }
    }

    /** The server quotes every name in a view, so its needs can be found without a parser. An alias may add a false one. */
    private addNeeds(): void {
        const functions = new Set(this.rows.routines.filter(({ type }) => type === "FUNCTION").map(({ name }) => name));
        for (const view of this.objects) {
            if (view.kind !== "view") {
                continue;
            }
            const code = view.definition.replaceAll(/'(?:[^'\\]|\\.|'')*'/gs, "''");
            const names = new Set([...code.matchAll(/`((?:[^`]|``)*)`/g)].map(([, name = ""]) => name.replaceAll("``", "`")));
            for (const name of names) {
                const kind = this.relations.get(name)?.kind ?? (functions.has(name) ? "function" : undefined);
                if (kind && name !== view.name) {
                    view.needs.push(objectKey({ kind, schema: "", name, signature: "" }));
                }
            }
            view.needs.sort();
        }
    }
}

/** Reads the complete structure of the session's database. Without definitions, it doesn't need a query for each view and routine. */
export async function readMysqlSchema(ask: AskRows, withDefinitions = true): Promise<DatabaseSchema> {
    // In seconds. Otherwise an open transaction that changes a table would block this until it ends.
    await ask({ text: "set session lock_wait_timeout = 5" });
    const rows = await askAll(ask);
    const [{ version = "", collation = "" } = {}] = rows.database;
    const isMariadb = /mariadb/i.test(version);
    const objects = await new MysqlStructure(ask, rows, isMariadb, withDefinitions).read();
    return { engine: "mysql", version, options: { collate: collation }, objects };
}
