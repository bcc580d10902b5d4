/*
 * Shows one tile of a dashboard: its head with a menu, and below it the text of a note or the
 * latest reading of a query. Readings are looked up by the tile's id and aren't part of the tile,
 * so a tile can change or move without being read again. A reading goes to the figure, plot or
 * grid that fits the tile's type, unless it failed. The menu's changes go through setTiles, which
 * saves the whole dashboard, while editing only sets a draft.
 */
import { useMemo, type ReactNode } from "react";
import { changeText } from "../files/fileFacts.ts";
import { isQueryBackedTile, type QueryTile, type Tile } from "../../backend/dashboards/dashboardTile.ts";
import { engines } from "../../language/engines.ts";
import { connectionOf, useConnection } from "../connections/connectionStore.ts";
import { Grid } from "../grid/Grid.tsx";
import { GridModel } from "../grid/gridModel.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { EngineSign, Ring } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { openTab, renameTab, writeTabText } from "../stores/workspaceStore.ts";
import { Chart } from "./Chart.tsx";
import { chartData } from "./chartData.ts";
import { setDraft, setTiles } from "./dashboardStore.ts";
import { forgetReading, readTile, useReading, type TileReading, type TileRows } from "./tileReadings.ts";

/**
 * Opens the tile's query in a new script tab with the same connection and database. The tab gets a
 * copy of the text, so the tile keeps its own query.
 */
function openQuery({ title, connection, database, sql }: QueryTile): void {
    const on = connectionOf(connection);
    if (on) {
        // The tab has to be opened first, because its id is needed to fill and name it.
        const id = openTab("script", "Script", {
            language: engines[on.engine].language,
            connection,
            ...(database !== undefined && { database }),
        });
        writeTabText(id, () => sql);
        renameTab(id, title);
    } else {
        tell("The tile's connection is gone. Choose another one under Change.", { failed: true });
    }
}

/**
 * Shows only the first row. The row ["42", "7", null] gives the figure 42 with "7, NULL" below it,
 * and the row ["42"] has the name of its column there instead.
 */
function Figure({ columns, rows: [row] }: TileRows): ReactNode {
    if (!row) {
        return <p className="muted">No rows</p>;
    }
    const [value, ...others] = row;
    return (
        <div className="selectable">
            <p className="figure">{value ?? "NULL"}</p>
            <small>{others.length > 0 ? others.map((other) => other ?? "NULL").join(", ") : columns[0]!.name}</small>
        </div>
    );
}

/**
 * In pixels. It only serves to work out the height of the tile's grid in Rows.
 */
const rowHeight = 24;
/**
 * The grid stops growing at this many rows.
 */
const mostRowsHigh = 8;

/**
 * When there are no more rows, this is false, for which React renders nothing.
 */
const FirstRows = ({ rows, hasMore }: Pick<TileRows, "rows" | "hasMore">): ReactNode =>
    hasMore && <small>Only the first {rows.length.toLocaleString("en")} rows</small>;

/**
 * Shows rows that are already in memory in the grid, through a model that answers each request
 * from these arrays.
 */
function Rows({ title, columns, rows, cut, hasMore }: TileRows & { title: string }): ReactNode {
    // The model is only made anew when the result changes. A new title or another render of the
    // tile keeps the one the grid already has.
    const model = useMemo(() => {
        const made = new GridModel({
            columns,
            // Returns a section of the result, with both ends exclusive. The positions of cut
            // values are made relative to it: with first 100, count 50 and the columns 2 to 5, the
            // cut [120, 3, 9000] becomes [20, 1, 9000], and one in row 150 is left out.
            rows: async (first, count, firstColumn, endColumn) => ({
                rows: rows.slice(first, first + count).map((row) => row.slice(firstColumn, endColumn)),
                cut: cut.flatMap(([row, column, length]) =>
                    row >= first && row < first + count && column >= firstColumn && column < endColumn
                        ? [[row - first, column - firstColumn, length]]
                        : [],
                ),
            }),
            async value(row, column) {
                // Fails rather than passing off the beginning of a value as all of it. The
                // positions here are those of the whole result, so they are compared without an
                // offset.
                if (cut.some(([cutRow, cutColumn]) => cutRow === row && cutColumn === column)) {
                    throw new Error("A tile only keeps the beginning of long values. Open its query to see all of it.");
                }
                return rows[row]![column]!;
            },
        });
        made.setRowCount(rows.length, true);
        return made;
    }, [columns, rows, cut]);
    // The height follows the number of rows within limits: no rows take the space of one, which is
    // 28 + 24 + 2 = 54 pixels, 3 rows take 102, and 8 or more take 222.
    return (
        <>
            <div className="tile-rows" style={{ height: 28 + rowHeight * Math.min(mostRowsHigh, Math.max(1, rows.length)) + 2 }}>
                <Grid model={model} label={title} />
            </div>
            <FirstRows rows={rows} hasMore={hasMore} />
        </>
    );
}

function Plot({ title, ...rows }: TileRows & { title: string }): ReactNode {
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the object around them is a new one each time
    const data = useMemo(() => chartData(rows), [rows.columns, rows.rows]);
    // There is no data both when there are no rows and when no column can be drawn, so the message
    // depends on the number of rows.
    return data ? (
        <>
            <Chart {...data} title={title} />
            <FirstRows {...rows} />
        </>
    ) : (
        <p className="muted">{rows.rows.length === 0 ? "No rows" : "A chart needs a column with numbers."}</p>
    );
}

/**
 * The components are interchangeable because each takes the rows of a reading, and a title if it
 * needs one. A new type of query tile doesn't compile until it has an entry here.
 */
const shapes = { number: Figure, chart: Plot, table: Rows } satisfies Record<QueryTile["tileType"], unknown>;

/**
 * Picks what to show in a fixed order: a failure, then rows, then a reading in progress, then a
 * button to start one. Rows therefore stay visible during a refresh, which only the ring in the
 * tile's head shows.
 */
function Reading({ tile, reading }: { tile: QueryTile; reading: TileReading | undefined }): ReactNode {
    const { rows, failure, stop } = reading ?? {};
    // Has to stay above the returns, because React needs the same hooks in each render.
    const engine = useConnection(tile.connection)?.engine;
    // A failure hides earlier rows and only mentions when they were read. It can be tried again by
    // hand only if no next try is planned.
    if (failure) {
        return (
            <>
                <p className="failed selectable">
                    <Icon name="failed" /> {failure.text}
                </p>
                <small>
                    {engine && `${engines[engine].name}. `}
                    {rows && `Last read at ${changeText(rows.at)}.`}
                </small>
                <p>
                    <button type="button" className="plain-button" onClick={() => openQuery(tile)}>
                        Open its query
                    </button>{" "}
                    {failure.nextTry === undefined && (
                        <button type="button" className="plain-button" onClick={() => void readTile(tile)}>
                            Try again
                        </button>
                    )}
                </p>
            </>
        );
    }
    if (rows) {
        // JSX only treats a capitalized name as a component, hence the variable.
        const Shape = shapes[tile.tileType];
        return <Shape {...rows} title={tile.title} />;
    }
    return stop ? (
        <p className="muted">
            <Ring /> Reading{" "}
            <button type="button" className="link" onClick={stop}>
                Cancel
            </button>
        </p>
    ) : (
        <button type="button" className="plain-button" onClick={() => void readTile(tile)}>
            Refresh it
        </button>
    );
}

interface Props {
    dashboard: string;
    tile: Tile;
    isFirst: boolean;
    isLast: boolean;
}

export function TileView({ dashboard, tile, isFirst, isLast }: Props): ReactNode {
    const { id, title, isWide = false } = tile;
    // Undefined for a note. The menu and the body below use this to leave out whatever needs a
    // query.
    const query = isQueryBackedTile(tile) ? tile : undefined;
    // Also undefined when the connection is gone. The head then shows the "lost" icon for a query
    // and the "note" icon for a note.
    const engine = useConnection(query?.connection)?.engine;
    const reading = useReading(id);
    const { rows, failure, stop } = reading ?? {};
    // Takes the tile out and inserts it again, counting in the shortened list: in A, B, C, moving
    // B by 1 leaves A, C and inserts B at 2, which gives A, C, B. The first tile must not be moved
    // by -1, since a negative index counts from the end.
    const move = (by: number): void =>
        setTiles(dashboard, (tiles) => {
            const at = tiles.findIndex((other) => other.id === id);
            return tiles.toSpliced(at, 1).toSpliced(at + by, 0, tile);
        });
    const remove = (): void => {
        // Set inside the callback, which setTiles calls before it returns, so the position is
        // known when the tile is restored.
        let place = 0;
        setTiles(dashboard, (tiles) => {
            place = tiles.findIndex((other) => other.id === id);
            return tiles.toSpliced(place, 1);
        });
        forgetReading(id);
        // Inserts into the tiles as they are at that time, so changes made since the removal are
        // kept. The reading was forgotten and doesn't come back with the tile.
        const bringBack = (): void => setTiles(dashboard, (tiles) => tiles.toSpliced(place, 0, tile));
        tell(`${title} removed.`, { action: { label: "Restore it", run: bringBack } });
    };
    const menu = (): MenuEntries => [
        query && { label: "Refresh", icon: "refresh", run: () => void readTile(query) },
        query && stop && { label: "Cancel reading", icon: "cancel", run: stop },
        query && { label: "Open its query", icon: "script", run: () => openQuery(query) },
        { label: "Change…", icon: "edit", run: () => setDraft(dashboard, tile) },
        null,
        {
            label: isWide ? "One column wide" : "Two columns wide",
            // The width is saved at once, even while the form has a draft of the tile. The form
            // takes the width from the saved tile for this reason.
            run: () => setTiles(dashboard, (tiles) => tiles.map((other) => (other.id === id ? { ...tile, isWide: !isWide } : other))),
        },
        { label: "Move earlier", icon: "back", why: isFirst ? "first" : undefined, run: () => move(-1) },
        { label: "Move later", icon: "forward", why: isLast ? "last" : undefined, run: () => move(1) },
        null,
        { label: "Remove", icon: "delete", run: remove },
    ];
    // React would write a false data attribute as "false", and a selector for its mere presence
    // would still match, so it is left out instead.
    return (
        <section className="tile" data-wide={isWide || undefined} aria-label={title}>
            <div className="tile-head">
                {engine ? <EngineSign engine={engine} /> : <Icon name={query ? "lost" : "note"} />}
                <h2>{title}</h2>
                <small>
                    {stop && rows && <Ring label="Reading" />}
                    {failure ? `failed ${changeText(failure.at)}` : rows && changeText(rows.at)}
                </small>
                <MenuButton entries={menu} align="end">
                    <IconButton icon="more" label={`${title}: query, pace, size…`} />
                </MenuButton>
            </div>
            {query ? (
                <Reading tile={query} reading={reading} />
            ) : (
                (tile as Tile & { tileType: "note" }).text.split(/\n+/).map((line, at) => (
                    <p key={at} className="selectable">
                        {line}
                    </p>
                ))
            )}
        </section>
    );
}
