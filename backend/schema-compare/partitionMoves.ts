import { pathInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import { objectKey, type Column, type Options, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import { isTable, type ComparedPair } from "./changeScope.ts";
import type { Sameness } from "./sameness.ts";

/** The names of a partition's indexes and foreign keys, each with its name in the parent table. */
const partNames = `
    select p.relname, c.relname from pg_index i join pg_inherits h on h.inhrelid = i.indexrelid
    join pg_class c on c.oid = h.inhrelid join pg_class p on p.oid = h.inhparent where i.indrelid = $1::regclass
    union all
    select p.conname, c.conname from pg_constraint c join pg_constraint p on p.oid = c.conparentid
    where c.conrelid = $1::regclass and c.contype = 'f'`;

interface Move {
    table: Table;
    sql: string;
}

interface PartitionMoves {
    /**
     * The databases as the rest of the plan sees them. Tables that become partitions, or stop being partitions, have all their parts
     * themselves.
     */
    pair: ComparedPair;
    /** Statements that run before and after all others. */
    first: Move[];
    last: Move[];
}

const pathOf = ({ schema, name }: Table): string => pathInSql("pgsql", schema, name);

const unbound = ({ "partition of": _parent, "for values": _values, ...options }: Options): Options => options;

function ownColumn({ options: { inherited, ...options }, ...column }: Column): Column {
    // Identity values come from the parent table.
    return { ...column, options, ...(inherited !== undefined && column.value.from === "identity" && { value: { from: "nothing" } }) };
}

/** A table as it is outside its current or future parent. */
const alone = (table: Table, parent: Table): Table => ({
    ...table,
    options: unbound(table.options),
    needs: table.needs.filter((need) => need !== objectKey(parent)),
    columns: table.columns.map(ownColumn),
    checks: [...table.checks, ...parent.checks],
});

/** The table after it has been detached. */
async function detached(table: Table, parent: Table, ask: AskRows): Promise<Table> {
    const names = new Map((await ask({ text: partNames, parameters: [pathOf(table)] })) as [string, string][]);
    const named = <Part extends { name: string }>(part: Part): Part => ({ ...part, name: names.get(part.name) ?? part.name });
    return {
        ...alone(table, parent),
        indexes: [...table.indexes, ...parent.indexes.map(named)],
        foreignKeys: [...table.foreignKeys, ...parent.foreignKeys.map(named)],
    };
}

const unnamed = <Part extends { named: boolean }>(part: Part): Part => ({ ...part, named: false });

/** The form that a table must have before it can be attached. The server creates the parent's other parts for it. */
function attachable(table: Table, wanted: Table, parent: Table, { pairParts }: Sameness): Table {
    const kept = <Part extends Table["indexes"][number] | Table["foreignKeys"][number]>(own: Part[], others: Part[]): Part[] =>
        pairParts(own, others.map(unnamed)).same.map((pair) => pair.own);
    return {
        ...alone(wanted, parent),
        indexes: [...wanted.indexes, ...kept(table.indexes, parent.indexes)],
        foreignKeys: [...wanted.foreignKeys, ...kept(table.foreignKeys, parent.foreignKeys)],
    };
}

/** The parent table of a partition. Partitions of partitions aren't supported, since the origin of their parts isn't known. */
function parentOf({ options }: Table, objects: readonly (SchemaObject | undefined)[]): Table | undefined {
    const path = options["partition of"]?.replaceAll('"', "");
    const parent = objects.filter(isTable).find(({ schema, name }) => `${schema}.${name}` === path);
    return parent && "partition by" in parent.options && !("partition of" in parent.options) ? parent : undefined;
}

/** Handles tables of PostgreSQL that become partitions, stop being partitions, or change the range of their rows. */
export async function partitionMoves(pair: ComparedPair, taken: ReadonlySet<string>, ask: AskRows): Promise<PartitionMoves> {
    const { target, source, sameness } = pair;
    const [have, want] = [target, source].map(({ objects }) => new Map(objects.map((object) => [sameness.keyOf(object), object])));
    /** The tables as they will be after everything else has run. */
    const after = [...new Set([...have!.keys(), ...want!.keys()])].map((key) => (taken.has(key) ? want! : have!).get(key));
    const [first, last]: Move[][] = [[], []];
    /** Tables with partitions whose ranges change. */
    const divided = new Set<Table>();
    const replaced = new Map<SchemaObject, Table>();
    for (const key of taken) {
        const [own, other] = [have!.get(key), want!.get(key)];
        if (!isTable(own) || !isTable(other)) {
            continue;
        }
        const [was, shall] = [own, other].map(({ options }) => [options["partition of"], options["for values"]]);
        if (was!.join() === shall!.join()) {
            continue;
        }
        const [parent, next] = [parentOf(own, target.objects), parentOf(other, after)];
        if ((was![0] !== undefined && !parent) || (shall![0] !== undefined && !next)) {
            continue;
        }
        const detach = parent && { table: own, sql: `ALTER TABLE ${pathOf(parent)} DETACH PARTITION ${pathOf(own)}` };
        const attach = next && { table: own, sql: `ALTER TABLE ${pathOf(next)} ATTACH PARTITION ${pathOf(own)} ${shall![1]}` };
        if (detach && attach && was![0] === shall![0]) {
            // The partition follows the changes of its parent until then.
            last!.unshift(detach);
            last!.push(attach);
            divided.add(next);
            replaced.set(own, { ...own, options: { ...own.options, "for values": shall![1]! } });
            continue;
        }
        const from = parent ? await detached(own, parent, ask) : own;
        replaced.set(own, from);
        first!.push(...(detach ? [detach] : []));
        if (next && attach) {
            replaced.set(other, attachable(from, other, next, sameness));
            last!.push(attach);
        }
    }
    for (const key of taken) {
        const table = want!.get(key);
        const parent = !have!.has(key) && isTable(table) ? parentOf(table, after) : undefined;
        if (isTable(table) && parent && divided.has(parent)) {
            // There is no room for the new partition's range until the others have changed theirs.
            replaced.set(table, alone(table, parent));
            last!.push({ table, sql: `ALTER TABLE ${pathOf(parent)} ATTACH PARTITION ${pathOf(table)} ${table.options["for values"]}` });
        }
    }
    const [seen, wanted] = [target, source].map((schema) => ({
        ...schema,
        objects: schema.objects.map((object) => replaced.get(object) ?? object),
    }));
    return { pair: { target: seen!, source: wanted!, sameness }, first: first!, last: last! };
}
