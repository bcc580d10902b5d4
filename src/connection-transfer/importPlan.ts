import type { Offer, OfferedConnection, Taken } from "../../backend/connection-import/requests.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { completed, nameOf } from "../connections/connectionDraft.ts";

export interface PlannedConnection extends OfferedConnection {
    /** What it would be saved as. */
    connection: SavedConnection;
    /** The saved one that it is, or that leads to the same place. */
    twin?: SavedConnection;
}

const placeOf = ({ engine, host, port, user, database, file }: SavedConnection): string =>
    JSON.stringify([engine, host?.toLowerCase(), port, user, database, file]);

/** What was found, as it would be saved, beside what is there already. */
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

/** What is saved of the ticked ones: in place of their twins, or beside them. */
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
        // Only one can take the place of a saved connection.
        if (!twin || twins === "both" || replaced.has(twin.id)) {
            return { at, connection: { ...connection, id: crypto.randomUUID(), name: freeName(nameOf(connection), used) } };
        }
        replaced.add(twin.id);
        // Other programs' files know less of a connection than its form: a mark, a tunnel and its name stay.
        const whole =
            format === "exported" ? connection : completed({ ...twin, ...connections[at]!.connection, name: twin.name, id: twin.id });
        return { at, connection: { ...whole, id: twin.id } };
    });
}
