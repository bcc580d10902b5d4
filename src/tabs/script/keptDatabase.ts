import { connectionOf } from "../../connections/connectionStore.ts";
import { namesDatabase } from "../../metaInfo/databaseNames.ts";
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
