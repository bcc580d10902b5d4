/*
 * Keeps one grid model for each result id, so that the components showing a result and its export
 * share the same filters and column order. Models are created on first request, and a subscription
 * to the session store then keeps their row counts current and drops them with their entries.
 */
import type { Entry } from "../../backend/sessions/requests.ts";
import { GridModel } from "../grid/gridModel.ts";
import { resultSource } from "../grid/resultSource.ts";
import { useSessionStore } from "../sessions/sessionStore.ts";

export type ResultEntry = Entry & { kind: "result" };

/** The view of each result: its position, selection and order. It exists as long as the result. */
const models = new Map<string, GridModel>();

export function resultModel({ id, engine, columns, rows, state }: ResultEntry): GridModel {
    let model = models.get(id);
    if (!model) {
        model = new GridModel(resultSource(id, engine, columns));
        models.set(id, model);
        // The subscription only reaches models that are already in the map, so a new one needs its
        // count at once.
        model.setRowCount(rows, state !== "arriving");
    }
    return model;
}

const isResult = (entry: Entry): entry is ResultEntry => entry.kind === "result";

useSessionStore.subscribe(({ sessions }) => {
    if (models.size > 0) {
        const results = new Map(
            [...sessions.values()].flatMap(({ entries }) => entries.filter(isResult).map((entry) => [entry.id, entry] as const)),
        );
        for (const [id, model] of models) {
            const entry = results.get(id);
            if (entry) {
                model.setRowCount(entry.rows, entry.state !== "arriving");
            } else {
                models.delete(id);
            }
        }
    }
});
