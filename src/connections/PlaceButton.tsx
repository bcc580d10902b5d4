import { useEffect, type ReactNode } from "react";
import { startDatabase } from "../../backend/connections/savedConnection.ts";
import type { EngineId } from "../../language/engines.ts";
import { listDatabases } from "../metaInfo/metaInfoStore.ts";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { Badge, EngineSign } from "../pieces/Signs.tsx";
import { connectionItem } from "./connectionItem.tsx";
import { useConnection, useConnectionStore } from "./connectionStore.ts";
import { databaseEntries } from "./databaseEntries.ts";

interface Place {
    connection: string;
    database?: string;
}

interface Props {
    place: Place | undefined;
    hint: string;
    choose: (place: Place) => void;
    /** Whether the database will be written to. Read-only connections can't be chosen then. */
    writes?: boolean;
    /** Only offers connections of this engine. */
    engine?: EngineId;
    /** Only offers servers of this engine, without their databases. */
    serversOf?: EngineId;
    /** Further entries for the menu. */
    more?: () => MenuEntries;
    /** Shown if no connection is chosen. */
    instead?: ReactNode;
    disabled?: boolean;
}

/** A button with a connection and its database, which opens a menu to choose another one. */
export function PlaceButton({ place, hint, choose, writes, engine, serversOf, more, instead, disabled }: Props): ReactNode {
    const connection = useConnection(place?.connection);
    const id = connection?.id;
    const database = connection && (place!.database ?? startDatabase(connection));
    useEffect(() => {
        if (id !== undefined) {
            void listDatabases(id);
        }
    }, [id]);
    const entries = (): MenuEntries => {
        const { connections } = useConnectionStore.getState();
        return [
            ...connections
                .filter(({ engine: other }) => (serversOf ?? engine ?? other) === other)
                .map((other) => ({
                    ...connectionItem(other),
                    isChosen: other.id === id,
                    ...(writes && other.readOnly ? { why: "read only" } : {}),
                    run: () => choose({ connection: other.id }),
                })),
            ...(connection && !serversOf
                ? databaseEntries(connection, database, (chosen) => choose({ connection: connection.id, database: chosen }))
                : []),
            ...(more?.() ?? []),
        ];
    };
    return (
        <>
            <MenuButton entries={entries}>
                <button type="button" className="connection" data-hint={hint} disabled={disabled}>
                    {connection ? (
                        <>
                            <EngineSign engine={connection.engine} />
                            <span>{connection.name}</span>
                            {!serversOf && database && <small>{database}</small>}
                        </>
                    ) : (
                        (instead ?? <span>Choose a connection</span>)
                    )}
                    <Icon name="choose" />
                </button>
            </MenuButton>
            {connection?.production && <Badge kind="error">Production</Badge>}
        </>
    );
}
