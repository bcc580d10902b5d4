import type { Offer, OfferedConnection, Taken } from "../../backend/connection-import/requests.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { completed, nameOf } from "../connections/connectionDraft.ts";

export interface PlannedConnection extends OfferedConnection {
    /** The connection as it would be saved. */
    connection: SavedConnection;
    /** The saved connection with the same id, or one that leads to the same database. */
    twin?: SavedConnection;
}

const placeOf = ({ engine, host, port, user, database, file }: SavedConnection): string =>
    JSON.stringify([engine, host?.toLowerCase(), port, user, database, file]);

/** Returns the connections that were found as they would be saved, with the existing ones that they match. */
export function planOf({ connections }: Offer, saved: readonly SavedConnection[]): PlannedConnection[] {
    const offeredIds = new Set(connections.map(({ connection }) => connection.id));
    return connections.map((offered) => {
        const connection = completed({ ...offered.connection, id: offered.connection.id ?? crypto.randomUUID() });
        const place = placeOf(connection);
        const twin =
            saved.find(({ id }) => id === connection.id) ?? saved.find((other) => !offeredIds.has(other.id) && placeOf(other) === place);
        return { ...offered, connection, twin };
    });
}

function freeName(name: string, used: Set<string>): string {
    let free = name;
    for (let number = 2; used.has(free); number++) {
        free = `${name} (${number})`;
    }
    used.add(free);
    return free;
}

/** Returns the ticked connections as they will be saved: replacing the ones that they match, or in addition to them. */
export function takenOf(
    { format, connections }: Offer,
    plan: readonly PlannedConnection[],
    ticked: ReadonlySet<number>,
    twins: "both" | "replace",
    saved: readonly SavedConnection[],
): Taken[] {
    const used = new Set(saved.map(({ name }) => name));
    const replaced = new Set<string>();
    return [...ticked].map((at) => {
        const { connection, twin } = plan[at]!;
        // Only one connection can replace a saved one.
        if (!twin || twins === "both" || replaced.has(twin.id)) {
            return { at, connection: { ...connection, id: crypto.randomUUID(), name: freeName(nameOf(connection), used) } };
        }
        replaced.add(twin.id);
        // Files of other programs don't contain all settings. The name, the tunnel and the marks of the saved connection stay.
        const whole =
            format === "exported" ? connection : completed({ ...twin, ...connections[at]!.connection, name: twin.name, id: twin.id });
        return { at, connection: { ...whole, id: twin.id } };
    });
}
