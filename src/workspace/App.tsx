import { Tabs } from "radix-ui";
import { Activity, Suspense, useEffect, useState, type ReactNode } from "react";
import { activateTab, setTabState, useWorkspace, type Tab } from "../stores/workspaceStore.ts";
import { tabKinds } from "../tabs/index.ts";
import { listenForKeys } from "./commands.ts";
import { LostConnection } from "./LostConnection.tsx";
import { NoTabs } from "./NoTabs.tsx";
import { hideSplash } from "./splash.ts";
import { TabFailure } from "./TabFailure.tsx";
import { TabStrip } from "./TabStrip.tsx";

/** Its effect runs only when everything beside it has loaded. */
function Ready(): ReactNode {
    useEffect(hideSplash, []);
    return null;
}

function TabContent({ tab }: { tab: Tab }): ReactNode {
    const kind = tabKinds.get(tab.kind);
    if (!kind) {
        return <p className="notice">This version of Pelquin can't show a tab of the kind "{tab.kind}". It stays here for one that can.</p>;
    }
    return kind.render({ id: tab.id, state: kind.restore(tab.state), setState: (state) => setTabState(tab.id, state) });
}

export function App(): ReactNode {
    const { tabs, activeId, saveProblem } = useWorkspace();
    useEffect(listenForKeys, []);

    // A tab's content is made when it is first shown and kept from then on.
    const [shown, setShown] = useState<ReadonlySet<string>>(new Set());
    if (activeId !== null && !shown.has(activeId)) {
        setShown(new Set([...shown, activeId]));
    }

    return (
        <Tabs.Root className="workspace" value={activeId ?? ""} onValueChange={activateTab} activationMode="manual">
            <TabStrip />
            <main>
                {tabs
                    .filter(({ id }) => shown.has(id))
                    .map((tab) => (
                        <Activity key={tab.id} mode={tab.id === activeId ? "visible" : "hidden"}>
                            <Tabs.Content value={tab.id} forceMount tabIndex={-1} className="tab-content">
                                <TabFailure>
                                    <Suspense fallback={null}>
                                        <TabContent tab={tab} />
                                        <Ready />
                                    </Suspense>
                                </TabFailure>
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
            {saveProblem !== undefined && (
                <p className="save-problem" role="alert">
                    The latest changes are not saved yet: {saveProblem}. They stay in this window, and Pelquin keeps trying.
                </p>
            )}
            <LostConnection />
        </Tabs.Root>
    );
}
