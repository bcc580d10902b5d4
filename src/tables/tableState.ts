/** A visited table, with its filters and order. */
export interface TableStep {
    schema: string;
    name: string;
    /** The text typed above the columns, by column name. */
    filters: Record<string, string>;
    /** A condition written by the user in SQL. */
    where?: string;
    order?: { column: string; descending?: boolean }[];
    /** The index of the previous step in the tree. Undefined for the first one. */
    parent?: number;
    /** A label for the row that led here. */
    from?: string;
    /** The filters with which this step was opened. The user may have changed `filters` since. */
    ledBy?: Record<string, string>;
    /** The column that refers to that row, if the foreign key was followed in reverse. */
    reverseFkColumn?: string;
}

export interface TableState {
    connection: string;
    database?: string;
    /** The table for which the tab was opened. */
    schema: string;
    name: string;
    /** Whether to wait for the user's filter before reading rows. */
    waits?: boolean;
    /** The tab's own table, if it has any state to store, and every table visited from there. */
    tree: TableStep[];
    /** The index of the current step. */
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

type TableName = Pick<TableStep, "schema" | "name">;

export const isSameName = (one: TableName, other: TableName): boolean => one.schema === other.schema && one.name === other.name;

/** Returns the state after a table has been renamed. */
export const withNewName = (state: TableState, before: TableName, { schema, name }: TableName): TableState => ({
    ...state,
    ...(isSameName(state, before) && { schema, name }),
    tree: state.tree.map((step) => (isSameName(step, before) ? { ...step, schema, name } : step)),
});

/** Whether the user hasn't visited another table yet. */
export const isUntravelled = ({ tree }: TableState): boolean => tree.length <= 1;

/** Adds the tab's own table as the root of the tree if there is none yet. */
export const ensureRoot = (state: TableState, schema: string, name: string): TableState =>
    state.tree.length > 0 ? state : { ...state, tree: [{ schema, name, filters: {} }], at: 0 };

const isSame = (one: TableStep, other: TableStep): boolean =>
    one.parent === other.parent
    && one.schema === other.schema
    && one.name === other.name
    && one.from === other.from
    && JSON.stringify(one.ledBy) === JSON.stringify(other.ledBy)
    && one.reverseFkColumn === other.reverseFkColumn;

/** Goes from the current table to another one. If the user has been there before, that step is restored with its state. */
export function pushTable(
    state: TableState,
    table: Omit<TableStep, "parent" | "filters" | "ledBy"> & { filters?: Record<string, string> },
): TableState {
    const { filters } = table;
    const step: TableStep = { ...table, filters: filters ?? {}, ...(filters && { ledBy: filters }), parent: state.at };
    const known = state.tree.findIndex((other) => isSame(other, step));
    return known >= 0 ? { ...state, at: known } : { ...state, tree: [...state.tree, step], at: state.tree.length };
}

/** The indexes of all steps from the first table to the current one. */
export function wayTo({ tree, at }: TableState): number[] {
    const way: number[] = [];
    for (let step: number | undefined = at; step !== undefined && tree[step] && !way.includes(step); step = tree[step]?.parent) {
        way.unshift(step);
    }
    return way.length > 0 ? way : [0];
}

export const stepBack = (state: TableState): TableState => ({ ...state, at: stepOf(state).parent ?? state.at });

/** The step that the user last went to from here. */
export const nextStep = ({ tree, at }: TableState): number | undefined => {
    const next = tree.findLastIndex(({ parent }) => parent === at);
    return next < 0 ? undefined : next;
};
