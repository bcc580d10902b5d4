import { lazy } from "react";
import { isLanguageId, scriptLanguages, type LanguageId } from "../../editor/languages.ts";
import { connectionOf, useConnection } from "../../connections/connectionStore.ts";
import { isRunning, maySessionEnd, useSession } from "../../sessions/sessionStore.ts";
import { titleOf, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import type { TabKind, TabSigns } from "../tabKind.ts";
import { runCommands } from "./runCommands.ts";
import { scriptCommands } from "./scriptCommands.ts";
import { restoreFile, type ScriptFile } from "./scriptFile.ts";

export interface ScriptState {
    language: LanguageId;
    /** The id of the saved connection that it runs on. */
    connection?: string;
    /** The database in which sessions start, if it isn't the connection's own. */
    database?: string;
    file?: ScriptFile;
    /** The name of the file that was dropped on the window and copied into this script. */
    copyOf?: string;
    /** Whether each run also returns the actual plans. */
    realPlans?: boolean;
    /** The tab was opened from its connection, so it connects without asking. */
    connectsAtOnce?: boolean;
    /** The very first tab, which shows a welcome until something has run. */
    isFirstLook?: boolean;
}

function useScriptSigns(id: string, { language, connection, file }: ScriptState): TabSigns {
    const on = useConnection(connection);
    const state = useSession(id, (session) => session.state);
    // A forgotten transaction keeps its locks, so it comes before a failure.
    const mark = isRunning(state)
        ? "running"
        : state.transaction !== "none"
          ? "uncommitted"
          : state.run?.failed
            ? "failed"
            : file?.isChanged
              ? "changed"
              : undefined;
    return on
        ? { engine: on.engine, place: on.name, isConnected: !["none", "lost"].includes(state.phase), mark }
        : { place: scriptLanguages[language].name, mark };
}

const textOrNone = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);

const Script = lazy(() => import("./Script.tsx"));

export const scriptTab: TabKind<ScriptState> = {
    name: "Script",
    icon: "script",
    beginnings: Object.entries(scriptLanguages).map(([language, { name }]) => ({
        label: `${name} script`,
        state: { language: language as LanguageId },
    })),
    next: ({ language, connection, database }) => ({ language, connection, database }),
    restore(stored) {
        const saved = (stored ?? {}) as Record<keyof ScriptState, unknown>;
        return {
            language: isLanguageId(saved.language) ? saved.language : "tsql",
            connection: textOrNone(saved.connection),
            database: textOrNone(saved.database),
            file: restoreFile(saved.file),
            copyOf: textOrNone(saved.copyOf),
            realPlans: saved.realPlans === true,
            connectsAtOnce: saved.connectsAtOnce === true,
            isFirstLook: saved.isFirstLook === true,
        };
    },
    prepare: ({ language }) => scriptLanguages[language].prepare?.(),
    useSigns: useScriptSigns,
    commands: { ...runCommands, ...scriptCommands },
    async mayClose(id, { connection, file }) {
        const tab = useWorkspaceStore.getState().getTab(id);
        if (file && !(await (await import("./scriptFiles.tsx")).mayLeaveFile(id, file))) {
            return false;
        }
        return !tab || maySessionEnd(id, titleOf(tab), connectionOf(connection)?.name ?? "the server");
    },
    render: (props) => <Script {...props} />,
};
