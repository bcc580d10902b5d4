// The latest results of the tiles' queries. Running queries continue when the user leaves the tab. New ones only start while it is visible.
import { useEffect } from "react";
import { create } from "zustand";
import { isQueryBackedTile, type QueryTile, type Tile } from "../../backend/dashboards/dashboardTile.ts";
import type { ResultColumn } from "../../backend/sessions/engineSession.ts";
import type { RowWindow } from "../../backend/sessions/requests.ts";
import type { Failure } from "../../desktop/requests.ts";
import { outageAfter } from "../backend/outages.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { createExplorerExecutionId, endExecution, executeQueryV2 } from "../sessions/executeQueryV2.ts";
import { sessionRequests } from "../sessions/sessionStore.ts";

export interface TileRows {
    columns: readonly ResultColumn[];
    rows: (string | null)[][];
    /** Values of which only the beginning is kept here. */
    cut: RowWindow["cut"];
    /** Whether the query has more rows. */
    hasMore: boolean;
    /** In milliseconds since 1970. */
    at: number;
}

export interface TileReading {
    rows?: TileRows;
    /** Why the latest refresh failed. The previous result stays. */
    failure?: {
        text: string;
        at: number;
        /**
         * When the tile is read again automatically, in milliseconds since 1970. Missing if only the user may try again: repeated logins
         * could lock the account, or ask for a password again and again.
         */
        nextTry?: number;
    };
    /** Cancels the query that is running. */
    stop?: () => void;
}

/** A tile never shows more rows, and its query is stopped after them. */
const mostRows: Record<QueryTile["tileType"], number> = { number: 1, chart: 5000, table: 1000 };
/** In seconds. If a server can't be reached, its tiles don't wait longer for the next attempt, even if they are read once an hour. */
const awayPace = 60;
/** In milliseconds. The tiles that are due are checked this often. */
const beat = 1000;

const useReadings = create<{ readings: ReadonlyMap<string, TileReading> }>(() => ({ readings: new Map() }));

const readingOf = (id: string): TileReading => useReadings.getState().readings.get(id) ?? {};
const put = (id: string, reading: TileReading): void =>
    useReadings.setState(({ readings }) => ({ readings: new Map(readings).set(id, reading) }));

/** Stops the tile's query and drops its result. */
export function forgetReading(id: string): void {
    readingOf(id).stop?.();
    useReadings.setState(({ readings }) => ({ readings: new Map([...readings].filter(([other]) => other !== id)) }));
}

export const useReading = (id: string): TileReading | undefined => useReadings(({ readings }) => readings.get(id));

export const useFailures = (tiles: readonly Tile[]): number =>
    useReadings(({ readings }) => tiles.filter(({ id }) => readings.get(id)?.failure).length);

/** Each query uses a process and a connection of its own. */
const mostAtOnce = 3;
/** After this time (ms), a query no longer keeps others from starting. It may be waiting for a lock, or for a server that hangs. */
const longestTurn = 10_000;
let running = 0;
const waiting = new Set<() => void>();

/** Waits until another query may start. Returns the function that ends its turn. */
async function turn(signal: AbortSignal): Promise<() => void> {
    if (running >= mostAtOnce) {
        await new Promise<void>((resolve, reject) => {
            waiting.add(resolve);
            signal.addEventListener("abort", () => {
                waiting.delete(resolve);
                reject(signal.reason as Error);
            });
        });
    } else {
        running += 1;
    }
    let hasEnded = false;
    const end = (): void => {
        if (hasEnded) {
            return;
        }
        hasEnded = true;
        clearTimeout(timer);
        const [next] = waiting;
        if (next) {
            // The next query takes over this place.
            waiting.delete(next);
            next();
        } else {
            running -= 1;
        }
    };
    const timer = setTimeout(end, longestTurn);
    return end;
}

export async function readTile({ id, tileType, connection, database, sql, pace }: QueryTile): Promise<void> {
    readingOf(id).stop?.();
    const stopped = new AbortController();
    const { signal } = stopped;
    const stop = (): void => stopped.abort(new Error("It was cancelled."));
    put(id, { ...readingOf(id), stop });
    const execution = createExplorerExecutionId();
    const isNewest = (): boolean => readingOf(id).stop === stop;
    let endTurn: (() => void) | undefined;
    try {
        endTurn = await turn(signal);
        // Read-only, since the query runs again and again without the user watching.
        const place = { connection, ...(database !== undefined && { database }) };
        const most = mostRows[tileType];
        const { entries } = await executeQueryV2(sql, { ...place, id: execution, onlyReads: true, enoughRows: most + 1, signal });
        const result = entries.find((entry) => entry.kind === "result");
        if (!result) {
            throw new Error("The query returned no result.");
        }
        const count = Math.min(result.rows, most);
        const { rows, cut } = count > 0 ? await sessionRequests.rows(result.id, 0, count, 0, result.columns.length) : { rows: [], cut: [] };
        if (isNewest()) {
            put(id, { rows: { columns: result.columns, rows, cut, hasMore: result.rows > rows.length, at: Date.now() } });
        }
    } catch (error) {
        if (isNewest()) {
            const { message, category } = error as Failure;
            const at = Date.now();
            const isFinal =
                pace === 0 || (connectionOf(connection)?.engine !== "sqlite" && outageAfter(error, undefined).nextTry === undefined);
            // Only a failure to connect has a category.
            const nextTry = at + 1000 * (category === undefined ? pace : Math.min(pace, awayPace));
            put(id, { rows: readingOf(id).rows, failure: { text: message, at, ...(!isFinal && { nextTry }) } });
        }
    } finally {
        endTurn?.();
        void endExecution(execution);
    }
}

export const readTiles = (tiles: readonly Tile[]): void => tiles.filter(isQueryBackedTile).forEach((tile) => void readTile(tile));

function readWhatIsDue(tiles: readonly Tile[]): void {
    if (document.visibilityState === "hidden") {
        return;
    }
    for (const tile of tiles.filter(isQueryBackedTile)) {
        const { rows, failure, stop } = readingOf(tile.id);
        const due = failure ? (failure.nextTry ?? Infinity) : (rows?.at ?? 0) + tile.pace * 1000;
        if (!stop && tile.pace > 0 && Date.now() >= due) {
            void readTile(tile);
        }
    }
}

/** Refreshes each tile at its own interval while the component is shown. */
export function useTilesRead(tiles: readonly Tile[]): void {
    useEffect(() => {
        readWhatIsDue(tiles);
        const timer = setInterval(readWhatIsDue, beat, tiles);
        return () => clearInterval(timer);
    }, [tiles]);
}
