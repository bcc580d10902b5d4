import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import type { SchemaObject, Sequence, Table } from "../metaInfo/schemaModel.ts";
import { countsDown } from "../ddl/pgsqlTableDdl.ts";
import { isTable, type ChangeScope } from "./changeScope.ts";
import { ownerOfSequence } from "./pgsqlObjectWords.ts";

const plain = (path: string): string => path.replaceAll('"', "");

interface Owner {
    table: Table;
    column: string;
}

/** The column that a sequence of PostgreSQL goes with, among these tables. */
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

export interface SequenceMoves {
    /** They stay, and would go with their column or belong to another one by then. */
    freed: Sequence[];
    /** They go with the default of their column, which counts by itself from then on. */
    replaced: ReadonlySet<SchemaObject>;
    /** Gives sequences to their columns once all tables are as they shall be. */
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
    /** As each sequence shall be in the end; those that nobody wants any more go with their tables. */
    const wanted = [...have, ...[...want].filter(([key]) => !have.has(key) && taken.has(key))].flatMap(([key]) => {
        const sequence = taken.has(key) ? want.get(key) : have.get(key);
        return sequence?.kind === "sequence" && want.has(key) ? [{ own: have.get(key), sequence }] : [];
    });
    const moved = wanted.filter(({ own, sequence }) => {
        const owner = own && ownerNow(own);
        const next = own && ownerAfter(own);
        // A column with an identity has a second sequence, and the server can't tell them apart.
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
            moved.flatMap(({ own, sequence }) => {
                const owner = ownerAfter(sequence);
                if (!owner) {
                    return [];
                }
                const { table, column } = owner;
                const path = pathInSql("pgsql", table.schema, table.name);
                const name = nameInSql("pgsql", column);
                const before = tables.find((other) => other.schema === table.schema && other.name === table.name);
                const isNew = !own || (before && isOfIdentity({ table: before, column }));
                // A text may have a number within it, such as ORD-17.
                const isText = table.columns.some((other) => other.name === column && /^(?:text|character)/.test(other.type));
                const sequencePath = pathInSql("pgsql", sequence.schema, sequence.name);
                const [last, orBeyond] = countsDown(sequence.options) ? ["min", "<="] : ["max", ">="];
                const number = `${last}(${name})`;
                const goOn = `SELECT setval(${textInSql("pgsql", sequencePath)}, ${number}) FROM ${path} HAVING ${number} ${orBeyond} (SELECT last_value FROM ${sequencePath})`;
                return {
                    sequence,
                    statements: [
                        ownerOfSequence(sequence, `${path}.${name}`),
                        // It would give numbers that rows have already.
                        ...(isNew && before && !isText ? [goOn] : []),
                    ],
                };
            }),
    };
}
