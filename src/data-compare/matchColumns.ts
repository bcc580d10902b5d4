import type { MatchedColumn } from "../../backend/data-compare/compareTypes.ts";
import type { DescribedRows } from "../../backend/data-compare/requests.ts";
import { canonicalCompareType } from "./canonicalCompareType.ts";

type Described = DescribedRows["columns"][number];

/** Treats "CustomerId" and "customer_id" as equal. */
const plainName = (name: string): string => name.toLowerCase().replaceAll(/[\s_-]/g, "");

/** Types whose values don't identify rows, or can't be sorted. */
const unfitForKey = /json|xml|blob|bytea|binary|image|clob|geo|point|polygon|float|double|real/i;

/** Matches the source's columns to the target's by name. */
function namesakes(target: readonly Described[], source: readonly Described[]): Map<string, string> {
    const found = new Map<string, string>();
    const left = new Set(source);
    const ways: ((one: Described, other: Described) => boolean)[] = [
        (one, other) => one.name === other.name,
        (one, other) => one.name.toLowerCase() === other.name.toLowerCase(),
        // If the names are only similar, the types must match.
        (one, other) =>
            plainName(one.name) === plainName(other.name) && canonicalCompareType(one.type) === canonicalCompareType(other.type),
    ];
    for (const isLike of ways) {
        for (const column of target) {
            const other = found.has(column.name) ? undefined : [...left].find((candidate) => isLike(column, candidate));
            if (other) {
                found.set(column.name, other.name);
                left.delete(other);
            }
        }
    }
    return found;
}

/** Matches the columns, and chooses the ones that identify a row: a key of either side, or else all columns that can be sorted. */
export function matchColumns(target: DescribedRows, source: DescribedRows): MatchedColumn[] {
    // Otherwise masks would take the place of the target's values.
    const found = namesakes(
        target.columns,
        source.columns.filter(({ isMasked }) => !isMasked),
    );
    const matched = target.columns.flatMap(({ name, type }) => (found.has(name) ? { target: name, source: found.get(name)!, type } : []));
    const own = target.key.length > 0 && target.key.every((name) => found.has(name)) ? new Set(target.key) : undefined;
    const theirs =
        source.key.length > 0 && source.key.every((name) => matched.some((column) => column.source === name))
            ? new Set(source.key)
            : undefined;
    return matched.map(({ type, ...column }) => ({
        ...column,
        isKey: own ? own.has(column.target) : theirs ? theirs.has(column.source) : !unfitForKey.test(type),
    }));
}

/** Whether the database knows the key that was found. */
export const hasKey = ({ key }: DescribedRows, columns: readonly MatchedColumn[], side: "target" | "source"): boolean =>
    key.length > 0 && key.every((name) => columns.some((column) => column.isKey && column[side] === name));
