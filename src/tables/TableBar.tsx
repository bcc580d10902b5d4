/*
 * Draws the bar above a table: its connection, the way that led to it, and the buttons and menus
 * for its columns, export and other actions. Way turns the navigation tree in the tab's state into
 * a breadcrumb. TableBar gets a model once the table is open, and until then it leaves out
 * whatever depends on it. The menus receive functions instead of finished entries, and these read
 * the model and the connection when they are called.
 */
import { Fragment, type ReactNode } from "react";
import { startDatabase } from "../../backend/connections/savedConnection.ts";
import { compareEntries } from "../data-compare/openCompare.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { formatColumnDataType } from "../pieces/formatColumnDataType.ts";
import { ConnectionLabel } from "../connections/ConnectionLabel.tsx";
import { useConnection } from "../connections/connectionStore.ts";
import { MapButton } from "../map/GridWithMap.tsx";
import { importInto } from "../data-import/openImport.ts";
import { CommandButton, IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { exportEntries } from "../results/exportResult.ts";
import { commandEntries } from "../workspace/commandEntries.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { withAllRows } from "./exportRows.ts";
import { navigationOf } from "./navigation.ts";
import { scriptEntries } from "./openTableTab.ts";
import { declareRelation, removeRelationEntries } from "./looseRelations.ts";
import type { TableModel } from "./tableModel.ts";
import { wayTo, type TableState } from "./tableState.ts";

/** A breadcrumb from the first table to the current one, with the rows in between. */
function Way({ id, state }: { id: string; state: TableState }): ReactNode {
    const { tree } = state;
    // Positions in the tree, from the first table to the current one. With fewer than two there is
    // no way back to show.
    const way = wayTo(state);
    if (way.length < 2) {
        return null;
    }
    const navigation = navigationOf(id);
    return (
        <>
            <CommandButton command="stepBack" icon="back" />
            <nav className="crumbs" aria-label="How you got here">
                {way.map((at, place) => {
                    // The label in "from" names the row through which this table was reached. That
                    // row belongs to the table before it, so its link goes to way[place - 1]. For
                    // the way [0, 3] this gives the first table, the row in it, and then the
                    // current table in bold.
                    const { name, from } = tree[at]!;
                    const isLast = place === way.length - 1;
                    return (
                        <Fragment key={at}>
                            {place > 0 && from && (
                                <>
                                    <button type="button" className="link" onClick={() => navigation.goTo(way[place - 1]!)}>
                                        {from}
                                    </button>
                                    <Icon name="unfold" />
                                </>
                            )}
                            {isLast ? (
                                <b>{name}</b>
                            ) : (
                                <>
                                    <button type="button" className="link" onClick={() => navigation.goTo(at)}>
                                        {name}
                                    </button>
                                    <Icon name="unfold" />
                                </>
                            )}
                        </Fragment>
                    );
                })}
            </nav>
        </>
    );
}

/**
 * The functions below use model! and connection!. This holds because their buttons are rendered
 * only if both exist, so a new use outside that condition needs its own check.
 */
export function TableBar({ id, state, model }: TabProps<TableState> & { model: TableModel | undefined }): ReactNode {
    const connection = useConnection(state.connection);
    const columnEntries = (): MenuEntries => {
        const { columns, shape } = model!;
        // Hidden columns are kept by index into shape.columns, and the entries below use the same
        // index.
        const hidden = new Set(columns.hidden);
        return [
            "Visible columns",
            ...shape.columns.map(({ name, type }, column) => ({
                label: (
                    <>
                        {name} <small>{formatColumnDataType(connection!.engine, type)}</small>
                    </>
                ),
                isChosen: !hidden.has(column),
                run() {
                    // The method is taken from its object before the call and would lose its
                    // "this". Passing columns through call restores it.
                    (hidden.has(column) ? columns.unhide : columns.hide).call(columns, column);
                    model!.choose({ ...model!.selection.active }, "cell", "new");
                },
            })),
        ];
    };
    // A key is enough to count as a table. Without one, the explanation in whyNoKey decides: if it
    // contains the word "view", this isn't a table. Changing the wording of that message therefore
    // also changes which menu entries appear.
    const isTable = (): boolean => model!.shape.key.length > 0 || !model!.shape.whyNoKey?.includes("view");
    // For a view the import entry becomes false instead of an object. On a read-only connection it
    // stays in the list and carries the reason.
    const moreEntries = (): MenuEntries => [
        ...commandEntries(["designTable"]),
        null,
        "Write a script",
        ...scriptEntries(connection!.engine, model!.place, isTable()),
        null,
        isTable() && {
            label: "Import a file into it…",
            icon: "import",
            ...(connection!.readOnly && { why: "read only" }),
            run: () => importInto(connection!, state.database, model!.place),
        },
        ...compareEntries({ connection: connection!, database: state.database }, model!.place),
        { label: "Declare a relation…", icon: "relation", run: () => void declareRelation(id, state, model!) },
        ...removeRelationEntries(id, state, model!),
    ];
    const exports = (): MenuEntries => {
        const { place, shape } = model!;
        // Returns the indexes of the columns that are fixed for the given reason. If the first
        // column is numbered and the third computed, "numbered" gives [0] and "computed" gives
        // [2]. Ordinary columns are in neither list.
        const columns = (why: "computed" | "numbered"): number[] =>
            shape.columns.flatMap(({ fixed }, column) => (fixed === why ? [column] : []));
        // The writer is wrapped in withAllRows, since the model may have read just the first rows
        // while the export covers all matching ones.
        return exportEntries((write) => withAllRows(id, model!, write), place.name, {
            path: pathInSql(connection!.engine, place.schema, place.name),
            computed: columns("computed"),
            numbered: columns("numbered"),
        });
    };
    // The connection is shown even while the table is opening or has failed to open, with
    // isConnected telling the difference.
    return (
        <div className="bar" data-region="bar">
            {connection && (
                <ConnectionLabel
                    connection={connection}
                    database={state.database ?? startDatabase(connection)}
                    isConnected={model !== undefined}
                />
            )}
            <span className="gap" />
            <Way id={id} state={state} />
            <span className="push" />
            {model && <MapButton model={model} />}
            <CommandButton command="refreshRows" icon="refresh" />
            <CommandButton command="whereRows" icon="filter" />
            {model && connection && (
                <>
                    <MenuButton entries={columnEntries} align="end">
                        <IconButton icon="column" label="Columns" />
                    </MenuButton>
                    <MenuButton entries={exports} align="end">
                        <IconButton icon="export" label="Export all matching rows" />
                    </MenuButton>
                    <MenuButton entries={moreEntries} align="end">
                        <IconButton icon="more" label="More" />
                    </MenuButton>
                </>
            )}
        </div>
    );
}
