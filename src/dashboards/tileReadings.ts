// What the tiles' queries gave last. Readings go on when their tab is left; new ones begin only while it is seen.
import { useEffect } from "react";
import { create } from "zustand";
import { isQueryBackedTile, type QueryTile, type Tile } from "../../backend/dashboards/dashboardTile.ts";
import type { ResultColumn } from "../../backend/sessions/engineSession.ts";
import { createExplorerExecutionId, endExecution, executeQueryV2 } from "../sessions/executeQueryV2.ts";
import { sessionRequests } from "../sessions/sessionStore.ts";

export interface TileRows {
    columns: readonly ResultColumn[];
    rows: (string | null)[][];
    /** All that the query gave; only the first are here. */
    total: number;
    /** In milliseconds since 1970. */
    at: number;
}

export interface TileReading {
    rows?: TileRows;
    /** Why the latest reading failed. What was read before stays. */
    failure?: { text: string; at: number };
    /** Ends the reading that is under way. */
    stop?: () => void;
}

/** More is never seen in a tile. */
const mostRows: Record<QueryTile["tileType"], number> = { number: 1, chart: 5000, table: 1000 };
/** How often somebody looks whether a tile is due (ms). */
const beat = 1000;

const useReadings = create<{ readings: ReadonlyMap<string, TileReading> }>(() => ({ readings: new Map() }));

const readingOf = (id: string): TileReading => useReadings.getState().readings.get(id) ?? {};
const put = (id: string, reading: TileReading): void =>
    useReadings.setState(({ readings }) => ({ readings: new Map(readings).set(id, reading) }));

export const useReading = (id: string): TileReading | undefined => useReadings(({ readings }) => readings.get(id));

export const useFailures = (tiles: readonly Tile[]): number =>
    useReadings(({ readings }) => tiles.filter(({ id }) => readings.get(id)?.failure).length);

/** Each reading has a process and a connection of its own. */
const mostAtOnce = 3;
let running = 0;
const waiting = new Set<() => void>();

/** Settles when it is the reading's turn. Answers what ends the turn. */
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
    return () => {
        const [next] = waiting;
        if (next) {
            // Its turn begins where this one ends.
            waiting.delete(next);
            next();
        } else {
            running -= 1;
        }
    };
}

export async function readTile({ id, tileType, connection, database, sql }: QueryTile): Promise<void> {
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
        // It runs again and again, with nobody looking.
        const place = { connection, ...(database !== undefined && { database }) };
        const { entries } = await executeQueryV2(sql, { ...place, id: execution, onlyReads: true, signal });
        const result = entries.find((entry) => entry.kind === "result");
        if (!result) {
            throw new Error("The query gives no rows.");
        }
        const count = Math.min(result.rows, mostRows[tileType]);
        const { rows } = count > 0 ? await sessionRequests.rows(result.id, 0, count, 0, result.columns.length) : { rows: [] };
        if (isNewest()) {
            put(id, { rows: { columns: result.columns, rows, total: result.rows, at: Date.now() } });
        }
    } catch (error) {
        if (isNewest()) {
            put(id, { rows: readingOf(id).rows, failure: { text: (error as Error).message, at: Date.now() } });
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
        const latest = Math.max(rows?.at ?? 0, failure?.at ?? 0);
        if (!stop && tile.pace > 0 && Date.now() - latest >= tile.pace * 1000) {
            void readTile(tile);
        }
    }
}

/** Reads each tile at its own pace while the component is shown. */
export function useTilesRead(tiles: readonly Tile[]): void {
    useEffect(() => {
        readWhatIsDue(tiles);
        const timer = setInterval(readWhatIsDue, beat, tiles);
        return () => clearInterval(timer);
    }, [tiles]);
}
