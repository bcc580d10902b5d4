import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { grouped } from "../metaInfo/foundObjects.ts";
import type { SchemaObject, Sequence, Table } from "../metaInfo/schemaModel.ts";
import { continueNumbers } from "../ddl/continueNumbers.ts";
import { isTable, type ChangeScope } from "./changeScope.ts";
import { ownerOfSequence } from "./pgsqlObjectWords.ts";

const plain = (path: string): string => path.replaceAll('"', "");

interface Owner {
    table: Table;
    column: string;
}

/** Finds the column among these tables that owns a sequence of PostgreSQL. */
function ownersIn(tables: readonly Table[]): (sequence: SchemaObject) => Owner | undefined {
    const owners = new Map(
        tables.flatMap((table) =>
            table.columns.map(({ name }): [string, Owner] => [plain(`${table.schema}.${table.name}.${name}`), { table, column: name }]),
        ),
    );
    return ({ options }) => owners.get(plain(options["owned by"] ?? ""));
}

const isOfIdentity = ({ table, column }: Owner): boolean =>
    table.columns.some(({ name, value }) => name === column && value.from === "identity");

/**
 * Finds the columns among these tables whose defaults call a sequence. Partitions are left out, because their table includes their rows.
 */
function callersIn(tables: readonly Table[]): (sequence: SchemaObject) => readonly Owner[] {
    const calls = tables.flatMap((table) =>
        table.columns.flatMap(({ name, value }) => {
            const [, called] = /^nextval\('([^']+)'/.exec(value.from === "default" ? plain(value.expression) : "") ?? [];
            return called === undefined || "partition of" in table.options ? [] : { called, table, column: name };
        }),
    );
    const byName = grouped(calls, ({ called }) => called);
    return ({ schema, name }) => byName.get(plain(`${schema}.${name}`)) ?? [];
}

/**
 * Moves a sequence past the numbers that rows already have. Text columns are skipped, since they may contain the numbers within texts, such
 * as ORD-17.
 */
function continueAfter(sequence: Sequence, { table, column }: Owner): string[] {
    const { type = "" } = table.columns.find(({ name }) => name === column) ?? {};
    const path = pathInSql("pgsql", sequence.schema, sequence.name);
    const rows = pathInSql("pgsql", table.schema, table.name);
    return /^(?:text|character)/.test(type) ? [] : continueNumbers("pgsql", textInSql("pgsql", path), rows, nameInSql("pgsql", column));
}

export interface SequenceMoves {
    /** Sequences that must be detached because they would be dropped with their column, or belong to another one by then. */
    freed: Sequence[];
    /** Sequences that are dropped with their column's default, because the column becomes an identity column. */
    replaced: ReadonlySet<SchemaObject>;
    /** Assigns sequences to their columns once all tables have their new form. */
    owned(): { sequence: Sequence; statements: string[] }[];
}

export function sequenceMoves(
    { have, want, gone, altered, created }: ChangeScope,
    taken: ReadonlySet<string>,
    keyOf: (object: SchemaObject) => string,
): SequenceMoves {
    const tables = [...have.values()].filter(isTable);
    const after = [
        ...tables.filter((table) => !gone.has(keyOf(table))).map((table): Table => altered.get(keyOf(table))?.to ?? table),
        ...created.filter(isTable),
    ];
    const [ownerNow, ownerAfter] = [ownersIn(tables), ownersIn(after)];
    const callersAfter = callersIn(after);
    const tablesByName = new Map(tables.map((table) => [`${table.schema}.${table.name}`, table]));
    /** Each sequence in its final form. Sequences that are no longer wanted are dropped with their tables. */
    const wanted = [...have, ...[...want].filter(([key]) => !have.has(key) && taken.has(key))].flatMap(([key]) => {
        const sequence = taken.has(key) ? want.get(key) : have.get(key);
        return sequence?.kind === "sequence" && want.has(key) ? [{ own: have.get(key), sequence }] : [];
    });
    const moved = wanted.filter(({ own, sequence }) => {
        const owner = own && ownerNow(own);
        const next = own && ownerAfter(own);
        // A column with an identity has a second sequence, and PostgreSQL can't tell the two apart.
        const isKept = owner && next && !gone.has(keyOf(owner.table)) && isOfIdentity(owner) === isOfIdentity(next);
        return !own || (owner !== undefined && !isKept) || own.options["owned by"] !== sequence.options["owned by"];
    });
    const replaced = [...gone].flatMap((key) => {
        const sequence = have.get(key);
        const owner = sequence?.kind === "sequence" ? ownerAfter(sequence) : undefined;
        const column = owner?.table.columns.find(({ name }) => name === owner.column);
        return column?.value.from === "identity" ? [sequence!] : [];
    });
    return {
        replaced: new Set(replaced),
        freed: moved.flatMap(({ own }) => (own?.kind === "sequence" && own.options["owned by"] !== undefined ? own : [])),
        owned: () =>
            moved.map(({ own, sequence }) => {
                const owner = ownerAfter(sequence);
                const callers = callersAfter(sequence).filter(({ table, column }) => table !== owner?.table || column !== owner.column);
                const counted = [...(owner ? [owner] : []), ...callers].filter(({ table, column }) => {
                    const before = tablesByName.get(`${table.schema}.${table.name}`);
                    return before && (!own || isOfIdentity({ table: before, column }));
                });
                const owns = owner && pathInSql("pgsql", owner.table.schema, owner.table.name, owner.column);
                return {
                    sequence,
                    statements: [
                        ...(owns === undefined ? [] : [ownerOfSequence(sequence, owns)]),
                        ...counted.flatMap((column) => continueAfter(sequence, column)),
                    ],
                };
            }),
    };
}
