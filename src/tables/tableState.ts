/** A table that was gone to, with the rows that were wanted there. */
export interface TableStep {
    schema: string;
    name: string;
    /** What stands above the columns, by their names. */
    filters: Record<string, string>;
    /** A condition in the user's own SQL. */
    where?: string;
    order?: { column: string; descending?: boolean }[];
    /** Its number in the tree of steps; missing for the first one. */
    parent?: number;
    /** The row of the parent that led here, as people know it. */
    from?: string;
    /** The filters that the way began with; those above may have been changed since. */
    ledBy?: Record<string, string>;
    /** The column that names that row, where the way went against a foreign key. */
    reverseFkColumn?: string;
}

export interface TableState {
    connection: string;
    database?: string;
    /** The table that the tab was opened for. */
    schema: string;
    name: string;
    /** Its rows aren't wanted before the user has said which. */
    waits?: boolean;
    /** The table of the tab itself, once something of it is to be kept, and each one that was gone to from there. */
    tree: TableStep[];
    /** The step in front. */
    at: number;
}

export function restoreTableState(stored: unknown): TableState {
    const { connection, database, schema, name, waits, tree, at } = (stored ?? {}) as Partial<Record<keyof TableState, unknown>>;
    if (typeof connection !== "string" || typeof schema !== "string" || typeof name !== "string") {
        throw new Error("it doesn't say which table it shows.");
    }
    const steps = Array.isArray(tree) ? (tree as TableStep[]) : [];
    return {
        connection,
        ...(typeof database === "string" && { database }),
        schema,
        name,
        ...(waits === true && { waits }),
        tree: steps,
        at: typeof at === "number" && steps[at] ? at : 0,
    };
}

export const stepOf = ({ tree, at, schema, name }: TableState): TableStep => tree[at] ?? { schema, name, filters: {} };

/** Whether nobody has gone to another table yet. */
export const isUntravelled = ({ tree }: TableState): boolean => tree.length <= 1;

/** Makes the table of the tab itself the root of the tree, if there is none yet. */
export const ensureRoot = (state: TableState, schema: string, name: string): TableState =>
    state.tree.length > 0 ? state : { ...state, tree: [{ schema, name, filters: {} }], at: 0 };

const isSame = (one: TableStep, other: TableStep): boolean =>
    one.parent === other.parent
    && one.schema === other.schema
    && one.name === other.name
    && one.from === other.from
    && JSON.stringify(one.ledBy) === JSON.stringify(other.ledBy)
    && one.reverseFkColumn === other.reverseFkColumn;

/** Goes on to a table from the one in front. A way that was gone before leads to the same place, with what was left there. */
export function pushTable(
    state: TableState,
    table: Omit<TableStep, "parent" | "filters" | "ledBy"> & { filters?: Record<string, string> },
): TableState {
    const { filters } = table;
    const step: TableStep = { ...table, filters: filters ?? {}, ...(filters && { ledBy: filters }), parent: state.at };
    const known = state.tree.findIndex((other) => isSame(other, step));
    return known >= 0 ? { ...state, at: known } : { ...state, tree: [...state.tree, step], at: state.tree.length };
}

/** From the first table to the one in front, by their numbers. */
export function wayTo({ tree, at }: TableState): number[] {
    const way: number[] = [];
    for (let step: number | undefined = at; step !== undefined && tree[step] && !way.includes(step); step = tree[step]?.parent) {
        way.unshift(step);
    }
    return way.length > 0 ? way : [0];
}

export const stepBack = (state: TableState): TableState => ({ ...state, at: stepOf(state).parent ?? state.at });

/** Where the user went last from here. */
export const nextStep = ({ tree, at }: TableState): number | undefined => {
    const next = tree.findLastIndex(({ parent }) => parent === at);
    return next < 0 ? undefined : next;
};
