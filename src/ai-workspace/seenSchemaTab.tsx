/*
 * Describes the tab for choosing what the assistant sees, so that the tab system can restore,
 * label and draw it. The page's code is loaded when such a tab is first drawn.
 */
import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import type { SeenSchemaState } from "./openSeenSchema.ts";

const SeenSchemaPage = lazy(() => import("./SeenSchemaPage.tsx"));

export const seenSchemaTab: TabKind<SeenSchemaState> = {
    name: "Seen by the assistant",
    icon: "view",
    // The page is opened from a database in the tree or from a conversation.
    beginnings: [],
    // Stored state may be missing or of another shape, so a place survives only with a string as
    // its connection, and a database that isn't a string is dropped. connection stays the first
    // key, because openSeenSchema compares places as JSON text.
    restore(stored) {
        const { place } = (stored ?? {}) as SeenSchemaState;
        return typeof place?.connection === "string"
            ? { place: { connection: place.connection, ...(typeof place.database === "string" && { database: place.database }) } }
            : {};
    },
    useSigns(_, { place }) {
        const connection = useConnection(place?.connection);
        return { ...(connection && { engine: connection.engine }), place: connection?.name ?? "no database yet" };
    },
    render: (props) => <SeenSchemaPage {...props} />,
};
