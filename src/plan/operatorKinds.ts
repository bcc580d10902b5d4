/**
 * Holds the vocabulary for plan operators: a fixed set of kinds, each with a title and a phrase
 * for use within a sentence. Both functions look up the kind and fall back to the server's own
 * name when there is none. A phrase contains {} or has a joining word, but not both, so the table,
 * condition or keys are named once.
 */
interface Words {
    title: string;
    /** What the time or cost is spent on; {} is the table. */
    doing: string;
    /** Adds the condition or the keys, if they are known. */
    by?: string;
}

/** What operators do, independent of the names that servers use. */
export const operatorKinds = {
    wholeTable: { title: "Read whole table", doing: "reading all of {}" },
    wholeIndex: { title: "Read whole index", doing: "reading a whole index of {}" },
    byIndex: { title: "Read by index", doing: "reading {} by index" },
    fetch: { title: "Fetch rows", doing: "fetching rows of {}" },
    read: { title: "Read", doing: "reading {}" },
    hashJoin: { title: "Hash join", doing: "a hash join", by: "on" },
    mergeJoin: { title: "Merge join", doing: "a merge join", by: "on" },
    loopJoin: { title: "Nested loop join", doing: "a nested loop join", by: "on" },
    hash: { title: "Build hash table", doing: "building a hash table" },
    sort: { title: "Sort", doing: "sorting", by: "by" },
    group: { title: "Group", doing: "grouping", by: "by" },
    total: { title: "Compute totals", doing: "computing totals" },
    distinct: { title: "Remove duplicates", doing: "removing duplicates" },
    window: { title: "Window functions", doing: "window functions" },
    filter: { title: "Filter", doing: "filtering" },
    compute: { title: "Compute", doing: "computing values" },
    limit: { title: "Limit", doing: "limiting the rows" },
    union: { title: "Combine rows", doing: "putting rows together" },
    keep: { title: "Keep rows", doing: "keeping rows" },
    gather: { title: "Exchange rows", doing: "exchanging rows between processes" },
    subquery: { title: "Subquery", doing: "a subquery" },
    insert: { title: "Insert", doing: "inserting into {}" },
    update: { title: "Update", doing: "updating {}" },
    delete: { title: "Delete", doing: "deleting from {}" },
    merge: { title: "Merge", doing: "merging into {}" },
    trigger: { title: "Trigger", doing: "the trigger {}" },
    foreignKey: { title: "Foreign key", doing: "the foreign key {}" },
    result: { title: "Result", doing: "the result itself" },
} as const satisfies Record<string, Words>;

/**
 * Follows the keys of the table, so a new entry there is a new kind here. "satisfies" checks the
 * entries without widening the keys to string.
 */
export type OperatorKind = keyof typeof operatorKinds;

/** "reading all of order_lines". */
export function doingOf({ kind, name, on }: { kind?: OperatorKind; name: string; on?: string }): string {
    if (!kind) {
        return `the operator "${name}"`;
    }
    // The type is needed because most entries have no "by", and their literal types would not let
    // it be read.
    const { doing, by }: Words = operatorKinds[kind];
    // The replacement is a function because replace gives "$&" and similar sequences in a string a
    // special meaning, and a name may contain "$". A sort on "n desc" gives "sorting by n desc"; a
    // wholeTable without a name gives "reading all of a table".
    return `${doing.replace("{}", () => on ?? "a table")}${by && on ? ` ${by} ${on}` : ""}`;
}

export const titleOf = ({ kind, name }: { kind?: OperatorKind; name: string }): string => (kind ? operatorKinds[kind].title : name);
