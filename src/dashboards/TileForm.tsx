/*
 * Edits one tile of a dashboard, as a form whose fields are controlled by the draft it is given.
 * Each change writes a whole new draft to the dashboard store through setDraft, and the form keeps
 * no copy of its own, so the caller has to pass the stored draft back as the tile for typing to
 * appear. On submit, the draft is checked, reduced to the fields of its kind and saved with its
 * dashboard. Then the draft is deleted, the old reading is forgotten and a tile with a query is
 * read again, in that order.
 */
import { useId, type ReactNode } from "react";
import { isQueryBackedTile, type QueryTile, type Tile } from "../../backend/dashboards/dashboardTile.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { Row, TextRow } from "../pieces/formRows.tsx";
import { dashboardOf, saveDashboard, setDraft } from "./dashboardStore.ts";
import { forgetReading, readTile } from "./tileReadings.ts";

/**
 * The order of the keys is the order of the radio buttons, because the form iterates over them
 * with Object.keys.
 */
const types: Record<Tile["tileType"], string> = { number: "A number", chart: "A chart", table: "A table", note: "A note" };
/** In seconds. */
const paces: Record<number, string> = {
    0: "Only when I refresh it",
    10: "Every 10 seconds",
    30: "Every 30 seconds",
    60: "Every minute",
    300: "Every 5 minutes",
    900: "Every 15 minutes",
    3600: "Every hour",
};
/**
 * There is no hint for notes, because the query field is only rendered for the other types.
 */
const hints: Record<QueryTile["tileType"], string> = {
    number: "The first column of the first row is the number, and the others are shown below it.",
    chart: "The first column is the horizontal axis. The numbers in the columns after it are drawn as lines over times, or as bars over names.",
    table: "The first 1,000 rows.",
};

/** Contains the fields of both kinds, so that nothing is lost when the user switches between them. */
type Draft = Omit<QueryTile, "tileType"> & { tileType: Tile["tileType"]; text: string };

/**
 * Reduces a draft to the fields that its type has, so the text of a former note or the query
 * behind a new note isn't saved. Optional fields are left out rather than saved as false or blank:
 * the title " Sales " with the database " " and no width becomes a tile with the title "Sales" and
 * neither a database nor isWide.
 */
function finished({ id, title, isWide, text, tileType, connection, database, sql, pace }: Draft): Tile {
    const base = { id, title: title.trim(), ...(isWide && { isWide }) };
    return tileType === "note"
        ? { ...base, tileType, text }
        : { ...base, tileType, connection, ...(database?.trim() && { database: database.trim() }), sql, pace };
}

/**
 * Returns the first reason why the draft can't be saved, or undefined when it can. The same text
 * disables the submit button and is its hint. Only the fields of the chosen type count: a note
 * needs no connection, and a chart may have an empty text.
 */
function whyUnfinished({ title, tileType, connection, sql, text }: Draft): string | undefined {
    if (title.trim() === "") {
        return "It has no name yet";
    }
    // Has to come before the connection check, because a draft that started as a note has an empty
    // connection.
    if (tileType === "note") {
        return text.trim() === "" ? "The note is empty" : undefined;
    }
    // Whitespace alone counts as no query, but the query itself is saved untrimmed.
    return connection === "" ? "It has no connection yet" : sql.trim() === "" ? "It has no query yet" : undefined;
}

/** Adds or changes a tile. Unsaved text is kept with the dashboard. */
export function TileForm({ dashboard, tile }: { dashboard: string; tile: Tile }): ReactNode {
    const connections = useConnectionStore((state) => state.connections);
    // Radio buttons with the same name exclude each other, so each form needs a name of its own.
    const group = useId();
    // Whether the tile is new follows from the saved dashboard, not from the draft: an id that
    // isn't among its tiles yet is a new one.
    const isNew = !dashboardOf(dashboard)?.tiles.some(({ id }) => id === tile.id);
    // The tile comes last so that its fields win over the defaults. A saved note, for example,
    // gets an empty query and a pace of 300 here, which are then ready if the user switches it to
    // a chart.
    const draft: Draft = { text: "", connection: "", sql: "", pace: 300, ...tile };
    // Stores the complete draft, not just the change. The cast hides that it also holds the fields
    // of the other kind, and these come back through the tile on the next render.
    const set = (change: Partial<Draft>): void => setDraft(dashboard, { ...draft, ...change } as Tile);
    const why = whyUnfinished(draft);
    const put = (): void => {
        // Reads the dashboard when the form is submitted, so that changes made to other tiles in
        // the meantime aren't overwritten. The dashboard has to be in the store by then.
        const { tiles, ...rest } = dashboardOf(dashboard)!;
        // The tile's menu may have changed its width while the form was open.
        const { isWide } = tiles.find(({ id }) => id === draft.id) ?? draft;
        // A saved width replaces the draft's even when it is undefined, which makes the tile one
        // column wide. Only a tile that isn't saved yet uses the draft's.
        const done = finished({ ...draft, isWide });
        // A new tile goes to the end, and a changed one keeps its position.
        saveDashboard({ ...rest, tiles: isNew ? [...tiles, done] : tiles.map((other) => (other.id === done.id ? done : other)) });
        setDraft(dashboard, undefined);
        // The result of another query must not appear under the new title.
        forgetReading(done.id);
        // Notes have nothing to read. The reading starts after the old one was forgotten, and
        // nothing here waits for it, so the form closes at once.
        if (isQueryBackedTile(done)) {
            void readTile(done);
        }
    };
    return (
        <form
            className="panel tile-form"
            data-region="panel"
            aria-label={isNew ? "New tile" : tile.title}
            onSubmit={(event) => {
                // Without this, the browser would submit the form itself and load the page anew.
                event.preventDefault();
                if (!why) {
                    put();
                }
            }}
        >
            <div className="panel-head">
                <h2>{isNew ? "New tile" : "Change the tile"}</h2>
                <div className="segments" role="radiogroup" aria-label="What it shows">
                    {(Object.keys(types) as Tile["tileType"][]).map((tileType) => (
                        <label key={tileType}>
                            <input type="radio" name={group} checked={tileType === draft.tileType} onChange={() => set({ tileType })} />
                            {types[tileType]}
                        </label>
                    ))}
                </div>
                <span className="push" />
                <button type="button" className="plain-button" onClick={() => setDraft(dashboard, undefined)}>
                    {isNew ? "Don't add" : "Don't change"}
                </button>
                <button type="submit" className="push-button" disabled={why !== undefined} data-hint={why}>
                    {isNew ? "Add the tile" : "Change the tile"}
                </button>
            </div>
            <div className="form">
                <TextRow label="Name" value={draft.title} onValue={(title) => set({ title })} autoFocus />
                {draft.tileType === "note" ? (
                    <Row label="Text">
                        {(id) => (
                            <textarea
                                id={id}
                                className="field"
                                rows={4}
                                value={draft.text}
                                onChange={({ target }) => set({ text: target.value })}
                            />
                        )}
                    </Row>
                ) : (
                    <>
                        <Row label="Connection">
                            {(id) => (
                                <select
                                    id={id}
                                    className="field"
                                    value={draft.connection}
                                    onChange={({ target }) => set({ connection: target.value })}
                                >
                                    {!connections.some((each) => each.id === draft.connection) && <option value="">Choose one</option>}
                                    {connections.map((each) => (
                                        <option key={each.id} value={each.id}>
                                            {each.name}
                                        </option>
                                    ))}
                                </select>
                            )}
                        </Row>
                        <TextRow
                            label="Database"
                            placeholder="The connection's own"
                            value={draft.database}
                            onValue={(database) => set({ database })}
                        />
                        <Row label="Query" hint={hints[draft.tileType]}>
                            {(id) => (
                                <textarea
                                    id={id}
                                    className="field sql-field"
                                    rows={5}
                                    spellCheck={false}
                                    value={draft.sql}
                                    onChange={({ target }) => set({ sql: target.value })}
                                />
                            )}
                        </Row>
                        <Row label="Refresh">
                            {(id) => (
                                <select
                                    id={id}
                                    className="field"
                                    value={draft.pace}
                                    onChange={({ target }) => set({ pace: Number(target.value) })}
                                >
                                    {Object.entries(paces).map(([pace, label]) => (
                                        <option key={pace} value={pace}>
                                            {label}
                                        </option>
                                    ))}
                                </select>
                            )}
                        </Row>
                    </>
                )}
            </div>
        </form>
    );
}
