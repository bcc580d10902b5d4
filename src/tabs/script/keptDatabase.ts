import { connectionOf, connectionRequests } from "../../connections/connectionStore.ts";
import { namesDatabase } from "../../metaInfo/databaseNames.ts";
import { databaseOf } from "../../metaInfo/metaInfoStore.ts";
import { tell } from "../../pieces/toasts.tsx";
import { useSessionStore } from "../../sessions/sessionStore.ts";
import { setTabState, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import type { ScriptState } from "./scriptTab.tsx";

/** After USE, the tab's next session starts in the same database. Otherwise the same statement could change another database. */
useSessionStore.subscribe(({ sessions }, before) => {
    for (const [id, { state }] of sessions) {
        const was = before.sessions.get(id)?.state;
        const goesOn = was !== undefined && was.phase !== "opening" && state.phase !== "opening" && was.connection === state.connection;
        const connection = connectionOf(state.connection ?? undefined);
        if (goesOn && was.database !== state.database && connection && namesDatabase(connection)) {
            const tab = useWorkspaceStore.getState().getTab(id);
            const script = tab?.kind === "script" ? (tab.state as ScriptState) : undefined;
            if (script?.connection === connection.id) {
                setTabState(id, { ...script, database: state.database });
            }
        }
    }
});

/**
 * Many Oracle users work in another schema than their own, which is empty. Once they have left theirs for another one, new scripts start
 * there.
 */
export async function keepSchema(id: string, left: string | undefined, chosen: string): Promise<void> {
    const connection = connectionOf(id);
    const { provenance, names } = databaseOf(id, left);
    if (connection?.engine === "oracle" && !connection.schema && provenance?.source === "catalog" && names.length === 0) {
        await connectionRequests.save({ ...connection, schema: chosen }, {});
        tell(`New scripts on ${connection.name} will start in ${chosen}. You can change that in the connection's settings.`);
    }
}
