/*
 * Starts the page: opens the connection to the back end, switches on the parts that follow data,
 * settings and input, then loads the saved workspace and renders `App`. The follow and listen
 * calls are made before `showWorkspace` begins, so they have been called by the time the workspace
 * arrives. An error while the workspace is being prepared ends up as a notice in the same root.
 */
import { createRoot } from "react-dom/client";
import { followMcpServer } from "./assistant/mcpServer.ts";
import { backend } from "./backend/index.ts";
import { loadComparePins } from "./compare-pins/comparePins.ts";
import { followImports } from "./data-import/importRuns.ts";
import { followClones } from "./database-clone/cloneRuns.ts";
import { followConnections } from "./connections/connectionStore.ts";
import { answerSecretQuestions } from "./connections/secretQuestions.ts";
import { followShell } from "./shell/index.ts";
import { startTooltips } from "./pieces/tooltips.ts";
import { openFirstTab } from "./sample-shop/firstLook.ts";
import { followSessions } from "./sessions/sessionStore.ts";
import { followAzureSettings } from "./storage/azureSettings.ts";
import { followStorageAccounts } from "./storage/storageAccounts.ts";
import { loadWorkspace, rescueUnsaved, useWorkspaceStore } from "./stores/workspaceStore.ts";
import { prepareTab } from "./tabs/restoredTab.ts";
import { followTransfers } from "./transfers/transferStore.ts";
import { followPalette } from "./theme/applyPalette.ts";
import { initDarkMode } from "./utils/darkMode.ts";
import { windowKey } from "./shell/windowKey.ts";
import { App } from "./workspace/App.tsx";
import { listenForKeys } from "./workspace/commands.ts";
import { listenForDrops } from "./workspace/droppedFiles.ts";
import { freeKeysForNextTab, keepKeysInContent, watchLostLetters } from "./workspace/focus.ts";
import { hideSplash } from "./workspace/splash.ts";
import "./style.css";

// The steps of starting, for `npm run bench`: "interface", "workspace", "editor", "ready".
performance.mark("interface");
// `location.host` includes the port, so the socket goes back to the server that delivered the
// page.
backend.open(`ws://${location.host}${location.pathname}${windowKey()}`);
followConnections();
followStorageAccounts();
followAzureSettings();
followMcpServer();
// Neither this promise nor the one of `loadComparePins` is awaited, so the first render may come
// before they finish.
void followTransfers();
followImports();
void loadComparePins();
answerSecretQuestions();
followSessions();
followShell();
initDarkMode();
followPalette();
startTooltips();
listenForKeys();
listenForDrops();
freeKeysForNextTab();
keepKeysInContent();
watchLostLetters();
// Sending a large text to the back end may be cut off.
addEventListener("pagehide", () => void rescueUnsaved());

const root = createRoot(document.getElementById("root")!);

async function showWorkspace(): Promise<void> {
    try {
        await loadWorkspace({ kind: "script", state: null });
        performance.mark("workspace");
        followClones();
        // `getState` returns a snapshot, so it has to be read after loading.
        const { tabs, closed, activeId, getTab } = useWorkspaceStore.getState();
        const front = getTab(activeId ?? "");
        if (front) {
            prepareTab(front);
        }
        // Closed tabs count too: with no open tab but one closed tab, no first tab is opened.
        if (tabs.length === 0 && closed.length === 0) {
            await openFirstTab();
        }
        root.render(<App />);
    } catch (error) {
        root.render(<p className="notice">Pelquin could not read its saved workspace: {(error as Error).message}</p>);
        // `App` isn't rendered on this path, so the splash has to be hidden here.
        hideSplash();
    }
}

// Not awaited here: modules that are loaded in the meantime import this file, and would wait for it to finish.
void showWorkspace();
