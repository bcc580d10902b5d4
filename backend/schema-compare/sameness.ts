import type { EngineId } from "../../language/engines.ts";
import { specialParts } from "../ddl/mysqlSpecialParts.ts";
import {
    objectKey,
    type Check,
    type Column,
    type ColumnValue,
    type DatabaseSchema,
    type ForeignKey,
    type Index,
    type Options,
    type SchemaObject,
    type Table,
} from "../metaInfo/schemaModel.ts";
import { foldedTables, unseenRules } from "./schemaReading.ts";
import { writtenForms } from "./writtenForm.ts";

type Part = Index | ForeignKey | Check;

/** The parts of two tables. Parts with the same meaning are paired. */
export interface PairedParts<Kind> {
    same: { own: Kind; other: Kind }[];
    /** Parts that only the first table has, and parts that only the second one has. */
    own: Kind[];
    other: Kind[];
}

/** Decides what counts as equal between two databases of one engine. */
export interface Sameness {
    /** The same key for an object in both databases, made of its kind, its name and its parameter types. */
    keyOf(object: SchemaObject): string;
    /** The same for the names of columns. */
    nameOf(name: string): string;
    isSame(own: SchemaObject, other: SchemaObject): boolean;
    isSameColumn(own: Column, other: Column): boolean;
    areSameOptions(own: Options, other: Options): boolean;
    pairParts<Kind extends Part>(own: readonly Kind[], other: readonly Kind[]): PairedParts<Kind>;
    /** All checks of a table. MariaDB stores some of them with their columns. */
    checksOf(table: Table): Check[];
}

/** Whether a table inherits the column from another one. */
export const isInherited = ({ options }: Column): boolean => "inherited" in options;

/**
 * A column's value, without an identity that belongs to the parent table: PostgreSQL only shows it in partitions since version 17.
 */
export const valueIn = ({ options }: Pick<Table, "options">, { value }: Column): ColumnValue =>
    "partition of" in options && value.from === "identity" ? { from: "nothing" } : value;

/** Options that an inherited column can have in its own way. */
export const ownOptions = (options: Options): Options =>
    Object.fromEntries(Object.entries(options).filter(([word]) => ["storage", "statistics", "settings"].includes(word)));

/** Engines whose columns can be reordered without recreating the table by hand. */
const movesColumns: ReadonlySet<EngineId> = new Set(["mysql", "sqlite"]);

/** Options that don't affect what an object does. */
const idleOptions: Partial<Record<EngineId, readonly string[]>> = {
    // The start value says little about a sequence that is in use, and setting it would restart the sequence. Whether a constraint is trusted
    // says something about the rows.
    mssql: ["start with", "default constraint", "not trusted"],
    // Another server has other accounts.
    mysql: ["check", "definer"],
    // Changing a table makes its programs invalid until they are used again. Whether a constraint was checked says something about the rows.
    oracle: ["invalid", "enable novalidate"],
};

/** In MySQL, the number in brackets is a display width, which newer servers leave out. */
const shownWidth = /^((?:small|medium|big)?int|integer|tinyint|year)\((?!1\))\d+\)(?!.*zerofill)/i;

/** Newer servers have another name for this character set of MySQL and its collations. */
const withNewNames = (engine: EngineId, text: string): string =>
    engine === "mysql" ? text.replaceAll(/(?<![a-z\d])utf8(?![a-z\d])/gi, "utf8mb3") : text;

const foldsNames = (engine: EngineId, schemas: readonly Pick<DatabaseSchema, "options">[]): boolean =>
    engine === "mssql"
        ? schemas.every(({ options }) => /_CI/i.test(options.collate ?? ""))
        : engine !== "mysql" || schemas.some(({ options }) => foldedTables in options);

/** `settled` maps texts to the form that PostgreSQL gives them when it reads them again. */
export function createSameness(
    engine: EngineId,
    schemas: readonly Pick<DatabaseSchema, "options">[],
    settled: ReadonlyMap<string, string> = new Map(),
): Sameness {
    const folds = foldsNames(engine, schemas);
    const forms = writtenForms(engine, folds);
    const foldsKeys = folds && engine !== "pgsql" && engine !== "oracle";
    const idle = new Set(idleOptions[engine]);
    const seesRules = !schemas.some(({ options }) => unseenRules in options);

    const nameOf = (name: string): string => (foldsKeys || engine === "mysql" ? name.toLowerCase() : name);
    const tableOf = (name: string): string => (foldsKeys ? name.toLowerCase() : name);
    const code = (text: string): string => forms.expression(withNewNames(engine, settled.get(text) ?? text));
    const definition = (text: string): string => forms.definition(withNewNames(engine, settled.get(text) ?? text));
    /** Everything else in such a text also appears in the table's columns, keys and other options. */
    const isTableText = (word: string, value: string): boolean =>
        engine === "mysql" && word === "definition" && /^create table/i.test(value);
    const optionsForm = (options: Options): string[] =>
        Object.entries(options)
            .filter(([word]) => !idle.has(word))
            .map(([word, value]) => `${word} ${isTableText(word, value) ? JSON.stringify(specialParts(value)) : code(value)}`)
            .toSorted();

    function valueForm(value: ColumnValue): unknown {
        switch (value.from) {
            case "identity":
                return [value.from, value.always, optionsForm(value.options)];
            case "expression":
                return [value.from, code(value.expression), value.stored];
            default:
                return [value.from, "expression" in value && code(value.expression)];
        }
    }

    const columnForm = ({ name, type, nullable, value, comment, options }: Column): string =>
        JSON.stringify([
            nameOf(name),
            code(engine === "mysql" ? type.replace(shownWidth, "$1") : type),
            nullable,
            valueForm(value),
            comment,
            optionsForm(options),
        ]);

    function isSameColumn(own: Column, other: Column): boolean {
        const [mine, theirs] = [own.options["default constraint"], other.options["default constraint"]];
        const haveOneName = mine === undefined || theirs === undefined || mine === theirs;
        return haveOneName && columnForm(own) === columnForm(other);
    }

    function partForm(part: Part): string {
        if ("role" in part) {
            const parts = part.parts.map(({ column, isExpression, descending, options }) => [
                isExpression ? code(column) : nameOf(column),
                descending,
                optionsForm(options),
            ]);
            return JSON.stringify([part.role, parts, optionsForm(part.options)]);
        }
        if ("expression" in part) {
            return JSON.stringify([code(part.expression), optionsForm(part.options)]);
        }
        const { columns, targetSchema, targetTable, targetColumns, onDelete, onUpdate, options } = part;
        const target = [tableOf(targetSchema), tableOf(targetTable), targetColumns.map(nameOf)];
        return JSON.stringify([columns.map(nameOf), target, seesRules && [onDelete, onUpdate], optionsForm(options)]);
    }

    function pairParts<Kind extends Part>(own: readonly Kind[], other: readonly Kind[]): PairedParts<Kind> {
        const theirs = other.map((part) => ({ part, form: partForm(part) }));
        let mine = own.map((part) => ({ part, form: partForm(part) }));
        const same: PairedParts<Kind>["same"] = [];
        const hasOneName = (first: Kind, second: Kind): boolean => nameOf(first.name) === nameOf(second.name);
        // Names made up by the server don't count, but parts with the same name are paired first.
        for (const fits of [hasOneName, (first: Kind, second: Kind) => !first.named || !second.named]) {
            mine = mine.filter(({ part, form }) => {
                const at = theirs.findIndex((entry) => entry.form === form && fits(part, entry.part));
                if (at >= 0) {
                    same.push({ own: part, other: theirs.splice(at, 1)[0]!.part });
                }
                return at < 0;
            });
        }
        return { same, own: mine.map(({ part }) => part), other: theirs.map(({ part }) => part) };
    }

    const areSameParts = (own: readonly Part[], other: readonly Part[]): boolean => {
        const { own: mine, other: theirs } = pairParts(own, other);
        return mine.length + theirs.length === 0;
    };

    const checksOf = (table: Table): Check[] =>
        engine === "mysql"
            ? [
                  ...table.checks,
                  ...table.columns.flatMap(({ options }) =>
                      options.check === undefined ? [] : [{ name: "", named: false, expression: options.check, options: {} }],
                  ),
              ]
            : table.checks;

    const areSameOptions = (own: Options, other: Options): boolean => optionsForm(own).join("\n") === optionsForm(other).join("\n");

    const inOrder = (columns: readonly Column[]): readonly Column[] =>
        movesColumns.has(engine) ? columns : columns.toSorted((a, b) => (nameOf(a.name) < nameOf(b.name) ? -1 : 1));

    function areSameColumns(own: readonly Column[], other: readonly Column[]): boolean {
        const theirs = inOrder(other.filter((column) => !isInherited(column)));
        const mine = inOrder(own.filter((column) => !isInherited(column)));
        return mine.length === theirs.length && mine.every((column, at) => isSameColumn(column, theirs[at]!));
    }

    const inheritedForm = (table: Table, column: Column): string =>
        JSON.stringify([valueForm(valueIn(table, column)), column.nullable, column.comment, optionsForm(ownOptions(column.options))]);
    /** Inherited columns are compared in the parent table, except for the options that a child can have in its own way. */
    const areSameInherited = (own: Table, other: Table): boolean =>
        own.columns.filter(isInherited).every((column) => {
            const partner = other.columns.find(({ name }) => name === column.name);
            return !partner || inheritedForm(own, column) === inheritedForm(other, partner);
        });

    const isSameTable = (own: Table, other: Table): boolean =>
        areSameColumns(own.columns, other.columns)
        && areSameInherited(own, other)
        && areSameParts(own.indexes, other.indexes)
        && areSameParts(own.foreignKeys, other.foreignKeys)
        && areSameParts(checksOf(own), checksOf(other));

    /**
     * An object without its comment and options. Anything that follows from its text is left out, such as a view's columns, which come from
     * its tables.
     */
    function ownForm(object: SchemaObject): unknown {
        switch (object.kind) {
            case "sequence":
                return object.type;
            case "type": {
                const { body } = object;
                switch (body.form) {
                    case "enum":
                        return body.values;
                    case "composite":
                        return [
                            inOrder(body.columns).map(columnForm),
                            [...(body.indexes ?? []), ...(body.checks ?? [])].map(partForm).toSorted(),
                        ];
                    case "domain":
                        return [code(body.base), body.nullable, code(body.expression)];
                    case "other":
                        return definition(body.definition);
                }
            }
            // falls through: every form of a type has returned
            case "view":
            case "materialized view": {
                // In other engines, a view's columns take their defaults from its tables.
                const given = (value: ColumnValue): string =>
                    engine === "pgsql" && value.from === "default" ? code(value.expression) : "";
                const told = object.columns.map(({ name, comment, value }) => [nameOf(name), comment, given(value)]);
                return [definition(object.definition), told.filter(([, comment, value]) => comment || value)];
            }
            default:
                return "definition" in object && definition(object.definition);
        }
    }

    function isSame(own: SchemaObject, other: SchemaObject): boolean {
        if (own.comment !== other.comment || !areSameOptions(own.options, other.options)) {
            return false;
        }
        if (own.kind === "table" && other.kind === "table") {
            return isSameTable(own, other);
        }
        if ("indexes" in own && "indexes" in other && !areSameParts(own.indexes, other.indexes)) {
            return false;
        }
        if (own.kind === "type" && other.kind === "type" && own.body.form === "domain" && other.body.form === "domain") {
            return JSON.stringify(ownForm(own)) === JSON.stringify(ownForm(other)) && areSameParts(own.body.checks, other.body.checks);
        }
        // Most texts are the same, and reading thousands of long ones takes a while.
        const hasOneText = "definition" in own && "definition" in other && own.definition === other.definition;
        const formOf = (object: SchemaObject): string =>
            JSON.stringify(ownForm(hasOneText ? ({ ...object, definition: "" } as SchemaObject) : object));
        return formOf(own) === formOf(other);
    }

    return {
        keyOf(object) {
            const { kind, schema, name } = object;
            // In PostgreSQL, signatures also contain the names of the parameters.
            const signature =
                engine === "pgsql" && "parameters" in object
                    ? object.parameters.flatMap(({ type, mode }) => (mode === "out" || mode === "table" ? [] : [type])).join()
                    : object.signature;
            // A database can have an extension only once, in any schema.
            const place = kind === "extension" ? "" : tableOf(schema);
            return objectKey({ kind, schema: place, name: tableOf(name), signature: tableOf(signature) });
        },
        nameOf,
        isSame,
        isSameColumn,
        areSameOptions,
        pairParts,
        checksOf,
    };
}
