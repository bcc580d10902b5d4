/*
 * Shows the map pane: notes and a menu for the reference system at the top, the picture in the
 * middle, and the selected row's shape as text below. The `ShapeMap` from `useMap` is shared by
 * all three, while the picture belongs to a `MapView` that lives outside React and is reached
 * through a ref. User choices therefore go to the `ShapeMap`, to the view, or to both. `MapPane`
 * is the default export because `lazy` in `GridWithMap.tsx` needs one.
 */
import { useEffect, useRef, useState, type ReactNode } from "react";
import type { GridModel } from "../grid/gridModel.ts";
import { useGrid } from "../grid/useGrid.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { FinderDialog, FinderList, type FinderEntry } from "../pieces/FinderDialog.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { useAppStore } from "../stores/appStore.ts";
import { MapView, MOST_ON_MAP, ZOOM_STEP } from "./mapView.ts";
import { referenceSystems, type ReferenceSystems } from "./referenceSystems.ts";
import type { ShapeMap } from "./shapeMap.ts";
import { useMap } from "./useMap.ts";
import { mapSentences } from "./words.ts";
import "../pieces/graph.css";
import "./map.css";

/** Offered without a search: latitude and longitude in degrees, and Web Mercator. */
const usual = [4326, 3857];
/** Only this much of a shape's text fits. */
const shownLength = 400;

/**
 * `srid` must be a key of `systems`, or this throws. That goes for the numbers in `usual` and for
 * the current choice as well.
 */
const systemLabel = (systems: ReferenceSystems, srid: number): string => `${srid} ${systems.get(srid)!.name}`;

/** Lets the user choose a reference system if neither the shapes nor the column specify one. */
function ReadAs({ map, readAs }: { map: ShapeMap; readAs: (srid: number | undefined) => void }): ReactNode {
    // Doubles as the switch for the search dialog: it is open while this holds the systems, and
    // closing it sets `undefined` again.
    const [found, setFound] = useState<ReferenceSystems>();
    // Stays `undefined` until the systems have loaded, and also if loading fails. The menu then
    // has no numbered systems, but still offers plane coordinates.
    const [systems, setSystems] = useState<ReferenceSystems>();
    useEffect(() => {
        referenceSystems().then(setSystems, () => {});
    }, []);
    const { choice } = map;
    // The `Set` keeps the order and drops a repeated number. If 3857 is chosen, the menu lists
    // 4326 and 3857; if 25832 is chosen, it lists 4326, 3857 and 25832, so the current choice can
    // be marked even if it came from the search.
    const entries = (): MenuEntries => [
        "Read the coordinates as",
        ...(systems
            ? [...new Set([...usual, ...(choice === undefined ? [] : [choice])])].map((srid) => ({
                  label: systemLabel(systems, srid),
                  isChosen: srid === choice,
                  run: () => readAs(srid),
              }))
            : []),
        { label: "Plane coordinates", isChosen: choice === undefined, run: () => readAs(undefined) },
        null,
        { label: "Another reference system…", icon: "search", run: () => setFound(systems) },
    ];
    // Used only inside the dialog, which is rendered only while `found` is set.
    const allSystems = (): FinderEntry[] =>
        [...found!.keys()].map((srid) => ({ id: String(srid), label: systemLabel(found!, srid), run: () => readAs(srid) }));
    return (
        <>
            <MenuButton entries={entries} align="end">
                <button type="button" className="plain-button">
                    Read it as… <Icon name="choose" />
                </button>
            </MenuButton>
            {found && (
                <FinderDialog close={() => setFound(undefined)}>
                    {(choose) => (
                        <FinderList
                            label="Reference systems"
                            hint="Number or name of a reference system"
                            entries={allSystems}
                            choose={choose}
                        />
                    )}
                </FinderDialog>
            )}
        </>
    );
}

/**
 * The footer for the active row. A text or an error counts only if `map.wkt` belongs to that row,
 * so a late answer can't appear under another row's name.
 */
function ChosenShape({ grid, map }: { grid: GridModel; map: ShapeMap }): ReactNode {
    useGrid(grid);
    const { row } = grid.selection.active;
    // The previous row's text stays in the map until the next one has arrived.
    const { text, why } = (map.wkt?.row === row ? map.wkt : undefined) ?? {};
    // Tells "no shape" apart from "not known yet". If row 5 is active and `map.wkt` is still for
    // row 4, this is false and the footer shows just the name. It becomes true when row 5 has
    // arrived with neither a text nor an error.
    const isEmpty = map.wkt?.row === row && text === undefined && why === undefined;
    // Rows count from 0 but are shown from 1: without a label, row 1233 becomes "Row 1,234".
    const name = (map.labels === undefined ? undefined : grid.value(row, map.labels)) ?? `Row ${(row + 1).toLocaleString("en")}`;
    // Rows from `savedRowCount` on get neither a name nor the remark about a missing shape. Only
    // the displayed text is shortened; the button copies all of it, and is disabled while there is
    // none.
    return (
        <footer className="map-shape">
            {row < grid.savedRowCount && <b>{name}</b>}
            {text !== undefined && <code className="selectable">{text.slice(0, shownLength)}</code>}
            {why !== undefined && <span className="failed">{why}</span>}
            {isEmpty && row < grid.savedRowCount && <span className="muted">has no shape</span>}
            <button
                type="button"
                className="quiet-button push"
                disabled={text === undefined}
                onClick={() =>
                    navigator.clipboard.writeText(text!).then(
                        () => tell(`Copied the text of ${name}.`),
                        ({ message }: Error) => tell(`The text could not be copied: ${message}`, { failed: true }),
                    )
                }
            >
                <Icon name="copy" />
                <span>Copy WKT</span>
            </button>
        </footer>
    );
}

/** The map next to its rows. Notes about missing rows are above the picture, and the selected shape is below it. */
export default function MapPane({ grid }: { grid: GridModel }): ReactNode {
    const map = useMap(grid);
    const host = useRef<HTMLDivElement>(null);
    const view = useRef<MapView>(undefined);
    const { isDarkMode, themePreset, ownColour } = useAppStore();
    // A different `grid` or `map` object removes the view and builds a new one. `useMap` must
    // therefore return the same object between renders, or the view would be rebuilt after each of
    // them.
    useEffect(() => {
        const shown = new MapView(host.current!, grid, map);
        view.current = shown;
        return () => shown.remove();
    }, [grid, map]);
    // Must stay below the effect that creates the view: React runs effects in the order of their
    // declaration, so `view.current` is set when this first runs. Later it passes on changes of
    // the theme, which React can't bring into the picture itself.
    useEffect(() => view.current!.draw(), [isDarkMode, themePreset, ownColour]);

    const { standing, problem, columns } = map;
    // A problem replaces the usual sentences. The array may be extended below, so `mapSentences`
    // has to return a new one for each call.
    const sentences = problem !== undefined ? [problem] : standing ? mapSentences(standing) : [];
    if (grid.savedRowCount > MOST_ON_MAP) {
        sentences.push(`Only the first ${counted(MOST_ON_MAP)} are on the map. Filter them to see others.`);
    }
    // A choice can leave nothing unresolved. Without the second condition, the menu would then
    // vanish and the choice could not be changed back.
    const mayRead = standing !== undefined && (standing.unresolved.length > 0 || map.choice !== undefined);
    // `undefined` stands for plane coordinates. The `ShapeMap` keeps the choice that the menu
    // marks, and the view is told separately.
    const readAs = (choice: number | undefined): void => {
        map.change({ choice });
        view.current!.readAs(choice);
    };
    // The header appears only if it has something to say or to offer. Options of a `select` have
    // string values, so the column's index is turned back into a number.
    return (
        <section className="map-pane" data-region="panel" aria-label="Map">
            {(sentences.length > 0 || mayRead || columns.length > 1) && (
                <header className="map-note">
                    {columns.length > 1 && (
                        <select
                            className="field"
                            aria-label="Column"
                            value={map.column}
                            onChange={({ target }) => map.show(Number(target.value))}
                        >
                            {columns.map((column) => (
                                <option key={column} value={column}>
                                    {grid.source.columns[column]!.name}
                                </option>
                            ))}
                        </select>
                    )}
                    {sentences.length > 0 && <Icon name="warning" />}
                    <p role="status">{sentences.join(" ")}</p>
                    {mayRead && <ReadAs map={map} readAs={readAs} />}
                </header>
            )}
            <div className="map-picture">
                <div
                    ref={host}
                    className="map-host"
                    role="application"
                    aria-roledescription="map"
                    aria-label={standing ? `Map with ${counted(standing.shown, "shape")}` : "Map"}
                    tabIndex={0}
                    data-focus
                />
                <div className="graph-tools">
                    <IconButton icon="less" label="Smaller (−)" onClick={() => view.current!.zoomBy(1 / ZOOM_STEP)} />
                    <IconButton icon="add" label="Larger (+)" onClick={() => view.current!.zoomBy(ZOOM_STEP)} />
                    <IconButton icon="larger" label="Show all (0)" onClick={() => view.current!.showAll()} />
                </div>
            </div>
            <ChosenShape grid={grid} map={map} />
        </section>
    );
}
