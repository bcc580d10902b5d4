/*
 * Lets a grid read a result that the back end keeps, by turning reads into requests that carry the
 * result's id. Sorting or filtering yields another id, whose rows are then read through the same
 * functions. Searches, text and arrangements also take a signal that cancels their request.
 */
import type { ResultColumn } from "../../backend/sessions/engineSession.ts";
import { SESSION_CHANNELS, type SessionRequests } from "../../backend/sessions/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { Pending } from "../../desktop/requests.ts";
import { backend } from "../backend/index.ts";
import type { GridRows, GridSource } from "./gridSource.ts";

const requests = backend.client<SessionRequests>(SESSION_CHANNELS);

/**
 * The listener is removed however the request ends, since the signal may live longer than the
 * request.
 */
async function until<Part, Answer>(signal: AbortSignal, pending: Pending<Part, Answer>): Promise<Answer> {
    const cancel = (): void => pending.cancel();
    signal.addEventListener("abort", cancel);
    try {
        return await pending;
    } finally {
        signal.removeEventListener("abort", cancel);
    }
}

const rowsOf = (id: string): GridRows => ({
    id,
    async rows(first, count, firstColumn, endColumn) {
        const { rows, cut } = await requests.rows(id, first, count, firstColumn, endColumn - 1);
        // Cut positions arrive counted from the start of the result, but callers expect them
        // within the window. With `first` 200 and `firstColumn` 32, [203, 40, 5000] becomes [3, 8,
        // 5000].
        return { rows, cut: cut.map(([row, column, length]) => [row - first, column - firstColumn, length]) };
    },
    value: (row, column) => requests.value(id, row, column),
    column: (column, first, count) => requests.column(id, column, first, count),
    find: (text, from, backwards, signal) => until(signal, requests.find(id, text, from, backwards)),
    text: (selection, withNames, onPart, signal) => until(signal, requests.text(id, selection, "tabs", withNames).onPart(onPart)),
});

/** The rows of a result that the back end stores, by the result's id. */
export const resultSource = (id: string, engine: EngineId, columns: readonly ResultColumn[]): GridSource => ({
    engine,
    columns,
    ...rowsOf(id),
    async arrange(order, filters, signal) {
        const arranged = await until(signal, requests.arrange(id, order, filters));
        return { rowCount: arranged.rows, rows: rowsOf(arranged.id) };
    },
});
