/*
 * Gives the active script its commands for running, estimating, cancelling, ending a transaction
 * and connecting again. Each command pairs a test of the tab's session or connection with an
 * action on the same tab id. Those that send the script's text go through a wrapper that opens the
 * connection menu if the script's connection can't be found. They note the text and selection
 * first and load their modules only then, so what goes to the server is what the user saw when
 * pressing the key.
 */
import { connectionOf } from "../../connections/connectionStore.ts";
import { refreshDatabase } from "../../metaInfo/databaseNames.ts";
import { openNamedMenu } from "../../pieces/menus.tsx";
import { hasRealPlans, toggleRealPlans } from "../../plan/realPlans.ts";
import { cancelRun, connectSession, endTransaction, isRunning, sessionOf } from "../../sessions/sessionStore.ts";
import { focusContent } from "../../workspace/focus.ts";
import type { TabCommand } from "../tabKind.ts";
import { scriptNow } from "./scriptCommands.ts";
import type { ScriptState } from "./scriptTab.tsx";

const run = (what: "script" | "statement") => async (id: string, state: ScriptState) => {
    // Taken before the import below, since the cursor can move while the module loads. If the
    // script is still opening this is undefined, and runScript then shows a message instead of
    // running.
    const now = scriptNow(id);
    // The run replaces the results, and the focus would disappear with them.
    if (document.activeElement?.closest(".results")) {
        focusContent();
    }
    const { runScript } = await import("./runningScript.ts");
    await runScript(id, state, what, now);
};

const estimate = async (id: string, state: ScriptState) => {
    const now = scriptNow(id);
    const { showEstimate } = await import("../../plan/estimate.ts");
    await showEstimate(id, state, now);
};

/** The name of the menu for the script's connection. */
export const connectionMenu = "connection";

/** Without a connection, the user chooses one first. */
const onServer =
    (act: (id: string, state: ScriptState) => Promise<void>): TabCommand<ScriptState>["run"] =>
    (id, state) =>
        connectionOf(state.connection) ? void act(id, state) : openNamedMenu(connectionMenu);

/**
 * This only means that no statement is running. A lost session passes too, so F5 still works there
 * and leads to the question whether to connect again.
 */
const isIdle = (id: string): boolean => !isRunning(sessionOf(id).state);
/** Connecting can take long, too: a server behind a missing VPN only counts as silent after 15 s. */
const mayCancel = (id: string): boolean => sessionOf(id).state.phase === "opening" || !isIdle(id);
/**
 * An open transaction can't be ended while a statement is still running in it.
 */
const hasTransaction = (id: string): boolean => sessionOf(id).state.transaction !== "none" && !isRunning(sessionOf(id).state);

/** Commands for the session of the active script. */
export const runCommands: Record<string, TabCommand<ScriptState>> = {
    run: { label: "Run the script", keys: ["F5"], applies: isIdle, run: onServer(run("script")) },
    runStatement: {
        label: "Run the statement at the cursor, or the selection",
        keys: ["Ctrl+Enter"],
        applies: isIdle,
        run: onServer(run("statement")),
    },
    cancel: {
        label: "Cancel the query",
        keys: ["Alt+Break"],
        applies: mayCancel,
        run: (id) => void cancelRun(id),
    },
    plan: {
        label: "Show the estimated plan",
        keys: ["Ctrl+L"],
        applies: isIdle,
        run: onServer(estimate),
    },
    realPlans: {
        label: "Turn the actual plan on or off for each run",
        keys: ["Ctrl+M"],
        applies: (_, { connection }) => hasRealPlans(connection),
        run: toggleRealPlans,
    },
    commit: { label: "Commit", applies: hasTransaction, run: (id) => void endTransaction(id, "commit") },
    rollBack: { label: "Roll back", applies: hasTransaction, run: (id) => void endTransaction(id, "rollback") },
    connectAgain: {
        label: "Connect again",
        applies: (id, { connection }) => connectionOf(connection) !== undefined && sessionOf(id).state.phase === "lost",
        // The assertion holds because applies has already found this connection. The tab's
        // database goes along, so the new session starts where the script was.
        run: (id, { connection, database }) => void connectSession(id, connection!, database),
    },
    refreshStructure: {
        label: "Refresh the database's structure",
        applies: (_, { connection }) => connectionOf(connection) !== undefined,
        run: refreshDatabase,
    },
};
