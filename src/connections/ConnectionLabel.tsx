import type { ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { Badge, EngineSign } from "../pieces/Signs.tsx";

interface Props {
    connection: SavedConnection;
    /** Undefined for a tab that is about the whole server. */
    database?: string | undefined;
    isConnected?: boolean;
}

/** Shows a tab's connection at the start of its bar, with warnings such as "Production". */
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
