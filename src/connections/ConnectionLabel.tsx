import type { ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { Badge, EngineSign } from "../pieces/Signs.tsx";

interface Props {
    connection: SavedConnection;
    /** Missing for a tab that is about the whole server. */
    database?: string | undefined;
    isConnected?: boolean;
}

/** Which connection a tab works on, at the front of its bar, with what to mind of it. */
export const ConnectionLabel = ({ connection, database, isConnected }: Props): ReactNode => (
    <>
        <span className="connection">
            <EngineSign engine={connection.engine} isConnected={isConnected} />
            <span>{connection.name}</span>
            {database !== undefined && <small>{database}</small>}
        </span>
        {connection.production && <Badge kind="error">Production</Badge>}
        {connection.readOnly && <Badge icon="readOnly">Read only</Badge>}
    </>
);
