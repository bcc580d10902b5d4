import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { metaInfoRequests, type KnownDatabase } from "../metaInfo/metaInfoStore.ts";
import { rowsName, type ChosenPair, type ChosenTables, type ComparedState } from "./compareState.ts";

const pathOf = ({ schema, name }: Pick<ObjectName, "schema" | "name">): string => JSON.stringify([schema, name]);

/** Pairs tables that both sides have. If they are in different schemas, only the name counts. */
export function commonTables(target: readonly ObjectName[], source: readonly ObjectName[]): ChosenPair[] {
    const byName = new Map<string, ObjectName[]>();
    for (const table of source) {
        const name = table.name.toLowerCase();
        byName.set(name, [...(byName.get(name) ?? []), table]);
    }
    const own = new Set(target.map(pathOf));
    return target.flatMap(({ schema, name }) => {
        const namesakes = byName.get(name.toLowerCase()) ?? [];
        // A table whose exact name exists on both sides isn't available for others.
        const free = namesakes.filter((table) => !own.has(pathOf(table)));
        const other =
            namesakes.find((table) => table.schema === schema && table.name === name)
            ?? free.find((table) => table.schema === schema)
            ?? (free.length === 1 ? free[0] : undefined);
        return other ? { target: { schema, name }, source: { schema: other.schema, name: other.name } } : [];
    });
}

export const isTaken = ({ all, except }: ChosenTables, pair: ChosenPair): boolean => all !== except.includes(rowsName(pair.target));

/** The same pairs, with the columns that the user has matched. */
export const withColumns = (pairs: readonly ChosenPair[], matched: readonly ChosenPair[]): ChosenPair[] =>
    pairs.map((pair) => matched.find((other) => rowsName(other.target) === rowsName(pair.target)) ?? pair);

const onlyTables = (names: readonly ObjectName[]): ObjectName[] => names.filter(({ kind }) => kind === "table");

export const tablesIn = ({ names }: KnownDatabase): ObjectName[] => onlyTables(names);

/** The pairs to compare: the user's own pair, or the tables that both databases currently have. */
export async function pairsOf(
    { target, source, tables, pairs }: ComparedState,
    onCancel: (cancel: () => void) => void,
): Promise<ChosenPair[]> {
    if (!tables) {
        return pairs;
    }
    const readings = [target, source].map(({ connection, database }) => metaInfoRequests.readAnew(connection, database));
    onCancel(() => readings.forEach((reading) => reading.cancel()));
    const [own, theirs] = (await Promise.all(readings)).map(onlyTables);
    const common = commonTables(own!, theirs!).filter((pair) => isTaken(tables, pair));
    if (common.length === 0) {
        throw new Error("The two databases have no tables with the same name.");
    }
    return withColumns(common, pairs);
}
