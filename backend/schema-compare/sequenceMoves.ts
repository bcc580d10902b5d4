import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import type { SchemaObject, Sequence, Table } from "../metaInfo/schemaModel.ts";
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

interface SequenceMoves {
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
        const isKept = owner && !gone.has(keyOf(owner.table)) && ownerAfter(own) !== undefined;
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
                const isFilled = !own && tables.some((other) => other.schema === table.schema && other.name === table.name);
                const place = textInSql("pgsql", pathInSql("pgsql", sequence.schema, sequence.name));
                return {
                    sequence,
                    statements: [
                        ownerOfSequence(sequence, `${path}.${name}`),
                        // A new one would give numbers that rows have already.
                        ...(isFilled ? [`SELECT setval(${place}, max(${name})) FROM ${path} HAVING max(${name}) > 0`] : []),
                    ],
                };
            }),
    };
}
