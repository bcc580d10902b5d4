/*
 * Renders a checkbox for each connection and, if there are at least two, one above them for the
 * whole list. It keeps no state: the caller owns the set of ticked positions and gets a new set
 * through setTicked after each change. Since ticks and notes refer to positions, the caller must
 * keep the order of the connections while the list is shown.
 */
import type { ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { serverText } from "../connections/connectionDraft.ts";
import { Badge, EngineSign } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";

interface Props {
    connections: readonly SavedConnection[];
    /** Notes shown after each connection. */
    notes?: readonly ReactNode[];
    /** The positions in the list. */
    ticked: ReadonlySet<number>;
    setTicked: (ticked: ReadonlySet<number>) => void;
}

/** A list of connections to choose from. */
export function ConnectionTicks({ connections, notes, ticked, setTicked }: Props): ReactNode {
    // Compares sizes only, so the set must hold nothing but positions from this list.
    const all = ticked.size === connections.length;
    // Builds a new set instead of changing the given one, since React compares state by identity
    // and would miss the change.
    const tick = (at: number, isTicked: boolean): void =>
        setTicked(new Set(isTicked ? [...ticked, at] : [...ticked].filter((other) => other !== at)));
    return (
        <fieldset className="connection-ticks" aria-label="Connections">
            {connections.length > 1 && (
                <label className="check">
                    <input
                        type="checkbox"
                        checked={all}
                        ref={(box) => {
                            if (box) {
                                // Can only be set on the element, not through an attribute. With 1
                                // of 3 ticked the box looks partly ticked, and a click then ticks
                                // all 3.
                                box.indeterminate = !all && ticked.size > 0;
                            }
                        }}
                        onChange={() => setTicked(new Set(all ? [] : connections.keys()))}
                    />
                    All {counted(connections.length, "connection")}
                </label>
            )}
            {connections.map((connection, at) => (
                <label key={at} className="check">
                    <input type="checkbox" checked={ticked.has(at)} onChange={({ target }) => tick(at, target.checked)} />
                    <EngineSign engine={connection.engine} />
                    <b>{connection.name}</b>
                    <small>
                        {connection.file ?? [connection.user, serverText(connection)].filter((part) => part).join(" at ")}
                        {connection.database && `, ${connection.database}`}
                    </small>
                    {connection.production && <Badge kind="error">Production</Badge>}
                    {notes?.[at]}
                </label>
            ))}
        </fieldset>
    );
}
