/*
 * Lays out the whole window: the sidebar and the tabs in a split, and beside them the hosts of
 * dialogs, menus and messages. The workspace store says which tabs exist and which is active, and
 * a short list of recent ids decides which of them are mounted. A tab's content loads inside a
 * Suspense, and the splash goes away when that content is there or has failed. What a tab changes
 * goes back to the store under its id.
 */
import { Tabs } from "radix-ui";
import { Activity, Suspense, useEffect, useState, type ReactNode } from "react";
import { TransferDialogs } from "../connection-transfer/TransferDialogs.tsx";
import { FileQuestion } from "../files/FileQuestion.tsx";
import { Guard } from "../pieces/Guard.tsx";
import { OpenMenuHost } from "../pieces/menus.tsx";
import { Questions } from "../pieces/questions.tsx";
import { Split } from "../pieces/Split.tsx";
import { Toasts } from "../pieces/toasts.tsx";
import { sideParts } from "../side/index.ts";
import { Side } from "../side/Side.tsx";
import { StorageDialogs } from "../storage/properties/StorageDialogs.tsx";
import { useAppStore } from "../stores/appStore.ts";
import { activateTab, setTabState, useWorkspaceStore, type Tab } from "../stores/workspaceStore.ts";
import { restoredTab } from "../tabs/restoredTab.ts";
import { TransferPanel } from "../transfers/TransferPanel.tsx";
import { Finder } from "./Finder.tsx";
import { LostConnection } from "./LostConnection.tsx";
import { NoTabs } from "./NoTabs.tsx";
import { SaveProblems } from "./SaveProblems.tsx";
import { focusTabInFront } from "./focus.ts";
import { hideSplash } from "./splash.ts";
import { TabStrip } from "./TabStrip.tsx";

/** The number of recent tabs that stay mounted, so that switching back to them is instant. Other tabs release their memory. */
const mostBuilt = 6;

/** Its effect runs only when everything next to it has loaded, and each time it is shown again. */
function Ready(): ReactNode {
    // React's Activity removes the effects of hidden content and runs them again when it is shown,
    // so the empty dependency list still moves the focus on each switch to a mounted tab.
    useEffect(() => {
        hideSplash();
        focusTabInFront();
    }, []);
    return null;
}

/**
 * The state is kept in the store and not in the component, so a tab that was unmounted can be
 * rendered again from it. A tab that can't be restored shows the reason in its place.
 */
function TabContent({ tab }: { tab: Tab }): ReactNode {
    const restored = restoredTab(tab);
    return restored.kind ? (
        restored.kind.render({ id: tab.id, state: restored.state, setState: (state) => setTabState(tab.id, state) })
    ) : (
        <p className="notice">{restored.failure}</p>
    );
}

const failedTab = (error: Error): ReactNode => (
    <div className="notice">
        <p>This tab could not be shown: {error.message}</p>
        {/* Code that couldn't be loaded is only requested again when the page reloads. */}
        <button type="button" className="push-button" onClick={() => location.reload()}>
            Try again
        </button>
    </div>
);

/** Returns the active tab, followed by the tabs that were active before. */
function useBuiltTabs(activeId: string | null): string[] {
    // Ids with the latest first, so the end of the list is what gets released.
    const [built, setBuilt] = useState<string[]>([]);
    // Besides saving work, this check ends the repeated rendering that `setBuilt` below causes.
    // Without an active tab, the list stays as it was.
    if (activeId === null || built[0] === activeId) {
        return built;
    }
    // Going to "b" from ["c", "b", "a"] gives ["b", "c", "a"]. With six ids in the list, a new one
    // pushes out the last.
    const next = [activeId, ...built.filter((id) => id !== activeId)].slice(0, mostBuilt);
    // React lets a component set its own state while rendering and then renders it again at once.
    // An effect would come too late: the new tab would be missing from the first render after the
    // switch.
    setBuilt(next);
    return next;
}

function Work(): ReactNode {
    const { tabs, activeId } = useWorkspaceStore();
    // The list may still name closed tabs. Filtering `tabs` by it, and not the other way round,
    // leaves those out and keeps the order of the strip.
    const built = useBuiltTabs(activeId);
    // With manual activation, the arrow keys move between the tab handles without loading each tab
    // on the way. `forceMount` stops Radix from removing inactive content, so that Activity alone
    // decides what is hidden. The Guard is inside each tab's Activity, so a failure replaces just
    // that tab's content.
    return (
        <Tabs.Root className="work" value={activeId ?? ""} onValueChange={activateTab} activationMode="manual">
            <TabStrip />
            <main>
                {tabs
                    .filter(({ id }) => built.includes(id))
                    .map((tab) => (
                        <Activity key={tab.id} mode={tab.id === activeId ? "visible" : "hidden"}>
                            {/* If it could have the focus, a click would take the scroll keys away from the list or text below the pointer. */}
                            <Tabs.Content value={tab.id} forceMount tabIndex={undefined} className="tab-content">
                                <Guard instead={failedTab} onFailure={hideSplash}>
                                    <Suspense fallback={null}>
                                        <TabContent tab={tab} />
                                        <Ready />
                                    </Suspense>
                                </Guard>
                            </Tabs.Content>
                        </Activity>
                    ))}
                {tabs.length === 0 && (
                    <>
                        <NoTabs />
                        <Ready />
                    </>
                )}
            </main>
            <TransferPanel />
            <SaveProblems />
        </Tabs.Root>
    );
}

export function App(): ReactNode {
    // The hook comes first so that it runs on each render. Without any side parts there is no
    // sidebar, whatever the setting says.
    const isSideShown = useAppStore((state) => state.isSideShown) && sideParts.length > 0;
    // The hosts after the split are outside the tabs, so a dialog or message isn't unmounted when
    // its tab is.
    return (
        <div className="workspace">
            <Split name="side" direction="row" sized="first" size={256} least={180} leastRest={420} label="Width of the sidebar">
                {isSideShown && <Side />}
                <Work />
            </Split>
            <Finder />
            <TransferDialogs />
            <StorageDialogs />
            <FileQuestion />
            <Questions />
            <OpenMenuHost />
            <Toasts />
            <LostConnection />
        </div>
    );
}
