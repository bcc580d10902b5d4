/*
 * Opens comparison tabs, either as a form with the source still to be chosen or with two tables
 * whose comparison starts at once. Each way in builds a DataCompareState and hands it to one
 * helper that creates the tab and names it. Comparing from the tree takes two steps: the first
 * table is kept in a small store shared by all menus, and the second menu takes it out again and
 * starts the comparison.
 */
import { create } from "zustand";
import type { ComparePlace, RowSet } from "../../backend/data-compare/compareTypes.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { tell } from "../pieces/toasts.tsx";
import { openTab, setTabSubject, type Tab } from "../stores/workspaceStore.ts";
import { ALL_TABLES, NO_ROWS, usualOptions, type DataCompareState } from "./compareState.ts";
import { compare } from "./compareStore.ts";

type Named = Pick<ObjectName, "schema" | "name">;

/**
 * Leaves the database out entirely when there is none, instead of writing a key with the value
 * undefined.
 */
const placeOf = ({ connection: { id }, database }: DatabasePlace): ComparePlace => ({
    connection: id,
    ...(database !== undefined && { database }),
});

/** The table that the user has chosen first, until the second one is chosen. */
const useMarked = create<{ marked: { place: DatabasePlace; table: Named } | undefined }>(() => ({ marked: undefined }));

/**
 * Marking again replaces the earlier table, so at most one is waiting. The mark stays until it is
 * compared or dropped with the button in the message.
 */
function mark(place: DatabasePlace, table: Named): void {
    useMarked.setState({ marked: { place, table } });
    tell(`Now choose the other table: its menu compares the two.`, {
        action: { label: "Don't compare", run: () => useMarked.setState({ marked: undefined }) },
    });
}

/**
 * Returns the tab's id, which compareTables needs to start the comparison in that tab.
 */
function open(state: DataCompareState, subject: string): string {
    const tab = openTab("dataCompare", "Comparison", state);
    setTabSubject(tab, subject);
    return tab;
}

/** Opens a tab that asks what to compare a table with. */
function compareRowsOf(place: DatabasePlace, { schema, name }: Named): void {
    open({ target: placeOf(place), pairs: [{ target: { schema, name }, source: NO_ROWS }], options: usualOptions }, name);
}

/** Opens a tab that asks which database to compare all tables with. */
export function compareAllRows(place: DatabasePlace): void {
    // Without a database name, the tab is named after the connection. The empty pairs mean that
    // the user hasn't matched any columns yet.
    open({ target: placeOf(place), tables: ALL_TABLES, pairs: [], options: usualOptions }, place.database ?? place.connection.name);
}

/** Compares two tables immediately. The first one is the one that can be changed. */
export function compareTables(target: ComparePlace, table: Named, source: ComparePlace, other: Named): void {
    // Copies just the two fields, because a caller may pass a larger object, such as a whole
    // ObjectName, and the rest would end up in the tab's state.
    const rowsOf = ({ schema, name }: Named): RowSet => ({ schema, name });
    const state: DataCompareState = { target, source, pairs: [{ target: rowsOf(table), source: rowsOf(other) }], options: usualOptions };
    // The tab must exist first, since the comparison is given its id. Nothing waits for the result
    // here.
    void compare(open(state, table.name), state);
}

/**
 * Needs a marked table, so it is offered only in menus that found one. The marked table becomes
 * the target, the side that can be changed, and the one clicked second becomes the source.
 */
function compareWithMarked(place: DatabasePlace, other: Named): void {
    const { place: first, table } = useMarked.getState().marked!;
    // Cleared before the comparison starts, so that the next menu offers to mark a table again.
    useMarked.setState({ marked: undefined });
    compareTables(placeOf(first), table, placeOf(place), other);
}

/** The commands in the menu of a table or view. */
export function compareEntries(place: DatabasePlace, table: Named): MenuEntries {
    // Read once while the menu is built, without subscribing: a menu that is already open keeps
    // its entries.
    const { marked } = useMarked.getState();
    return [
        { label: "Compare its rows", icon: "comparison", run: () => compareRowsOf(place, table) },
        marked
            ? { label: `Compare its rows with ${marked.table.name}`, icon: "comparison", run: () => compareWithMarked(place, table) }
            : { label: "Compare with another from the tree", icon: "comparison", run: () => mark(place, table) },
    ];
}

/** Starts with the table in the active tab, if there is one. */
export function newComparison(inFront: Tab | undefined): void {
    // The state of a tab of another kind may have none of these fields, so each one can be
    // undefined.
    const { connection: id, database, schema, name } = (inFront?.state ?? {}) as Record<string, string | undefined>;
    const connection = connectionOf(id);
    if (inFront?.kind === "table" && connection && schema !== undefined && name !== undefined) {
        compareRowsOf({ connection, database }, { schema, name });
    } else {
        // For other tabs, the form starts without tables, but keeps the connection and database of
        // the tab in front if its connection is found.
        open(
            {
                ...(connection && { target: placeOf({ connection, database }) }),
                pairs: [{ target: NO_ROWS, source: NO_ROWS }],
                options: usualOptions,
            },
            "",
        );
    }
}
