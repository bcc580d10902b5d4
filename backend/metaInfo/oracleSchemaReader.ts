import { quotedName } from "../../language/sqlNames.ts";
import { askCatalogAll, type AskRows } from "../catalogQuery.ts";
import { oracleQueries } from "../oracleQueries.ts";
import {
    describe,
    objectKey,
    optionsOf,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type ForeignKey,
    type Index,
    type Parameter,
    type SchemaObject,
    type Table,
    type View,
} from "./schemaModel.ts";
import { oracleKinds } from "./schemaNames.ts";

const when = (condition: boolean, text = ""): string | false => condition && text;
const quote = (name: string): string => quotedName("oracle", name);

type Rows = Awaited<ReturnType<typeof askCatalogAll<typeof oracleQueries>>>;

/** Types that come with what their length means. */
const sizedTypes = new Set(["VARCHAR2", "CHAR", "NVARCHAR2", "NCHAR", "RAW", "UROWID"]);

function typeText({ type, typeOwner, length, characters, isInCharacters, precision, scale }: Rows["columns"][number]): string {
    if (typeOwner) {
        return `${typeOwner}.${type}`;
    }
    if (sizedTypes.has(type)) {
        const unit = type.startsWith("N") || type === "RAW" || type === "UROWID" ? "" : isInCharacters === "C" ? " CHAR" : " BYTE";
        return `${type}(${isInCharacters === "C" || type.startsWith("N") ? characters : length}${unit})`;
    }
    if (type === "NUMBER") {
        if (precision === "") {
            return scale === "0" ? "INTEGER" : "NUMBER";
        }
        return scale === "0" || scale === "" ? `NUMBER(${precision})` : `NUMBER(${precision},${scale})`;
    }
    return type === "FLOAT" && precision ? `FLOAT(${precision})` : type;
}

/** The lists of one owner's parts, by its name. */
function grouped<Row>(rows: Row[], ownerOf: (row: Row) => string): Map<string, Row[]> {
    const groups = new Map<string, Row[]>();
    for (const row of rows) {
        const group = groups.get(ownerOf(row)) ?? [];
        groups.set(ownerOf(row), group);
        group.push(row);
    }
    return groups;
}

/** The names of kinds, as dependencies tell them. */
const kinds: Partial<Record<string, SchemaObject["kind"]>> = { ...oracleKinds, TRIGGER: "trigger" };

/** All that the server tells of the session's current schema. */
export async function readOracleSchema(ask: AskRows): Promise<DatabaseSchema> {
    const { schemas: _schemas, ...queries } = oracleQueries;
    const rows = await askCatalogAll(ask, queries);
    const [{ schema = "", service = "", version = "" } = {}] = rows.database;

    const objects: SchemaObject[] = [];
    const add = <Kind extends SchemaObject>(object: Kind): Kind => {
        objects.push(object);
        return object;
    };
    const comments = new Map(rows.comments.map(({ table, column, text }) => [`${table} ${column}`, text]));
    const texts = new Map<string, string>();
    for (const { type, name, text } of rows.source) {
        texts.set(`${type} ${name}`, (texts.get(`${type} ${name}`) ?? "") + text);
    }
    const programText = (type: string, name: string): string => {
        const text = texts.get(`${type} ${name}`);
        return text ? `CREATE OR REPLACE ${text.trimEnd()}` : "";
    };

    const defaults = new Map(rows.defaults.map(({ table, column, expression }) => [`${table} ${column}`, expression.trim()]));
    const identities = new Map(rows.identities.map((identity) => [`${identity.table} ${identity.column}`, identity]));
    const columns = grouped(rows.columns, ({ table }) => table);
    const columnsOf = (table: string): Column[] =>
        (columns.get(table) ?? []).map((column) => {
            const place = `${table} ${column.name}`;
            const expression = defaults.get(place);
            let value: ColumnValue = expression ? { from: "default", expression } : { from: "nothing" };
            if (column.isIdentity === "YES") {
                const generation = identities.get(place)?.generation ?? "";
                value = {
                    from: "identity",
                    always: generation === "ALWAYS",
                    options: optionsOf({ "on null": when(generation.endsWith("ON NULL")) }),
                };
            } else if (column.isVirtual === "YES") {
                value = { from: "expression", expression: expression ?? "", stored: false };
            }
            return {
                name: column.name,
                type: typeText(column),
                nullable: column.isNullable === "Y",
                value,
                comment: comments.get(place) ?? "",
                options: optionsOf({ invisible: when(column.isHidden === "YES") }),
            };
        });

    const relations = new Map<string, Table | View>();
    const containers = new Set(rows.materializedViews.map(({ container }) => container));
    for (const table of rows.tables) {
        if (!containers.has(table.name)) {
            const options = optionsOf({
                "global temporary": when(table.isTemporary === "Y", table.duration === "SYS$SESSION" ? "preserve rows" : "delete rows"),
                "organization index": when(table.organization === "IOT"),
                "read only": when(table.isReadOnly === "YES"),
                partitioned: when(table.isPartitioned === "YES"),
            });
            const described = describe("table", schema, table.name, { comment: comments.get(`${table.name} `), options });
            relations.set(table.name, add({ ...described, columns: columnsOf(table.name), indexes: [], foreignKeys: [], checks: [] }));
        }
    }
    const addView = (kind: View["kind"], name: string, rowsIn: string, text: string): void => {
        const definition = `CREATE ${kind.toUpperCase()} ${quote(schema)}.${quote(name)} AS\n${text.trim()}`;
        const described = describe(kind, schema, name, { comment: comments.get(`${name} `) });
        relations.set(rowsIn, add({ ...described, columns: columnsOf(rowsIn), indexes: [], definition: text ? definition : "" }));
    };
    for (const { name, text } of rows.views) {
        addView("view", name, name, text);
    }
    for (const { name, container, query } of rows.materializedViews) {
        addView("materialized view", name, container, query);
    }

    const constraintColumns = grouped(rows.constraintColumns, ({ constraint }) => constraint);
    const targets = grouped(rows.foreignTargets, ({ owner, constraint }) => `${owner} ${constraint}`);
    const checks = new Map(rows.checks.map(({ constraint, expression }) => [constraint, expression]));
    /** The indexes that serve a key, by their names. */
    const keys = new Map<string, (typeof rows.constraints)[number]>();
    for (const constraint of rows.constraints) {
        const owner = relations.get(constraint.table);
        const named = constraint.generated !== "GENERATED NAME";
        const own = (constraintColumns.get(constraint.name) ?? []).map(({ column }) => column);
        const options = optionsOf({
            disable: when(constraint.status === "DISABLED"),
            deferrable: when(constraint.deferrable === "DEFERRABLE", constraint.deferred === "DEFERRED" ? "initially deferred" : ""),
        });
        if (constraint.type === "P" || constraint.type === "U") {
            keys.set(constraint.index || constraint.name, constraint);
        } else if (owner?.kind === "table" && constraint.type === "R") {
            const target = targets.get(`${constraint.targetOwner} ${constraint.targetConstraint}`) ?? [];
            const key: ForeignKey = {
                name: constraint.name,
                named,
                columns: own,
                // Without a right to the other table nothing tells its name.
                targetSchema: constraint.targetOwner === schema ? schema : constraint.targetOwner,
                targetTable: target[0]?.table ?? "",
                targetColumns: target.map(({ column }) => column),
                onDelete: constraint.onDelete === "NO ACTION" ? "" : constraint.onDelete.toLowerCase(),
                onUpdate: "",
                options,
            };
            owner.foreignKeys.push(key);
        } else if (owner?.kind === "table") {
            const expression = (checks.get(constraint.name) ?? "").trim();
            // The column tells these.
            if (named || !/^"[^"]+" IS NOT NULL$/.test(expression)) {
                owner.checks.push({ name: constraint.name, named, expression, options });
            }
        }
    }

    const indexColumns = grouped(rows.indexColumns, ({ index }) => index);
    const expressions = new Map(rows.indexExpressions.map(({ index, position, expression }) => [`${index} ${position}`, expression]));
    for (const row of rows.indexes) {
        const key = keys.get(row.name);
        let role: Index["role"] = row.uniqueness === "UNIQUE" ? "unique index" : "index";
        if (key) {
            role = key.type === "P" ? "primary key" : "unique key";
        }
        relations.get(row.table)?.indexes.push({
            name: key?.name ?? row.name,
            named: key?.generated !== "GENERATED NAME",
            role,
            parts: (indexColumns.get(row.name) ?? []).map(({ position, column, direction }) => {
                const expression = expressions.get(`${row.name} ${position}`);
                // A descending column counts as an expression of its quoted name.
                const [, plain] = /^"([^"]+)"$/.exec(expression ?? "") ?? [];
                return {
                    column: plain ?? expression ?? column,
                    isExpression: expression !== undefined && plain === undefined,
                    descending: direction === "DESC",
                    options: optionsOf({}),
                };
            }),
            options: optionsOf({
                using: when(!/^(?:FUNCTION-BASED )?NORMAL$/.test(row.type), row.type.toLowerCase()),
                invisible: when(row.visibility === "INVISIBLE"),
                partitioned: when(row.isPartitioned === "YES"),
            }),
        });
    }

    const identitySequences = new Set(rows.identities.map(({ sequence }) => sequence));
    for (const { name, smallest, largest, increment, isCycling, isOrdered, cache } of rows.sequences) {
        if (!identitySequences.has(name)) {
            const options = optionsOf({
                minvalue: smallest,
                maxvalue: largest,
                "increment by": when(increment !== "1", increment),
                cycle: when(isCycling === "Y"),
                order: when(isOrdered === "Y"),
                cache,
            });
            add({ ...describe("sequence", schema, name, { options }), type: "NUMBER" });
        }
    }
    const parameters = grouped(rows.parameters, ({ routine }) => routine);
    const synonyms = new Map(rows.synonyms.map((synonym) => [synonym.name, synonym]));
    const triggers = new Map(rows.triggers.map((trigger) => [trigger.name, trigger]));
    for (const { kind, name, status } of rows.names) {
        const options = optionsOf({ invalid: when(status === "INVALID") });
        switch (kind) {
            case "PROCEDURE":
            case "FUNCTION": {
                const own = parameters.get(name) ?? [];
                add({
                    ...describe(kind === "FUNCTION" ? "function" : "procedure", schema, name, { options }),
                    parameters: own
                        .filter(({ position }) => position !== "0")
                        .map((parameter): Parameter => ({
                            name: parameter.name,
                            type: parameter.type,
                            mode: ({ OUT: "out", "IN/OUT": "inout" } as const)[parameter.mode] ?? "in",
                            optional: parameter.isOptional === "Y",
                        })),
                    returns: own.find(({ position }) => position === "0")?.type ?? "",
                    definition: programText(kind, name),
                });
                break;
            }
            case "PACKAGE": {
                const definition = [programText("PACKAGE", name), programText("PACKAGE BODY", name)].filter(Boolean).join("\n/\n");
                add({ ...describe("package", schema, name, { options }), definition });
                break;
            }
            case "TYPE": {
                const definition = [programText("TYPE", name), programText("TYPE BODY", name)].filter(Boolean).join("\n/\n");
                add({ ...describe("type", schema, name, { options }), body: { form: "other", definition } });
                break;
            }
            case "TRIGGER": {
                const { table = "", status: state = "" } = triggers.get(name) ?? {};
                const described = { options: optionsOf({ ...options, enabled: when(state === "DISABLED", "disable") }), signature: table };
                add({ ...describe("trigger", schema, name, described), table, definition: programText("TRIGGER", name) });
                break;
            }
            case "SYNONYM": {
                const { targetOwner = "", target = "", link = "" } = synonyms.get(name) ?? {};
                const path = [targetOwner, target].filter(Boolean).map(quote).join(".");
                const definition = `CREATE SYNONYM ${quote(schema)}.${quote(name)} FOR ${path}${link && `@${link}`}`;
                add({ ...describe("synonym", schema, name), definition });
                break;
            }
            default:
        }
    }

    const byName = new Map(objects.map((object) => [`${object.kind} ${object.name}`, object]));
    for (const { type, name, targetType, target } of rows.needs) {
        const object = byName.get(`${kinds[type.replace(" BODY", "")]} ${name}`);
        const other = byName.get(`${kinds[targetType]} ${target}`);
        if (object && other && object !== other) {
            object.needs.push(objectKey(other));
        }
    }
    for (const object of objects) {
        object.needs = [...new Set(object.needs)].toSorted();
    }
    return { engine: "oracle", version, options: { service }, objects };
}
