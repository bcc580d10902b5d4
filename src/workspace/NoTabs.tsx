import { RotateCcw } from "lucide-react";
import type { ReactNode } from "react";
import { openTab, useWorkspace } from "../stores/workspaceStore.ts";
import { tabKinds } from "../tabs/index.ts";
import { commands, shownKeys } from "./commands.ts";

export function NoTabs(): ReactNode {
    const latestClosed = useWorkspace(({ closed }) => closed.at(-1));
    return (
        <nav className="no-tabs" aria-label="New tab">
            {[...tabKinds].map(([id, { name, icon: Icon, beginnings }]) =>
                beginnings.map(({ label, state }, index) => (
                    <button
                        key={`${id} ${label}`}
                        type="button"
                        autoFocus={id === "script" && index === 0}
                        onClick={() => openTab(id, name, state)}
                    >
                        <Icon />
                        {label}
                    </button>
                )),
            )}
            {latestClosed && (
                <button type="button" onClick={commands.reopenTab.run}>
                    <RotateCcw />
                    Reopen {latestClosed.title}
                    <kbd>{shownKeys(commands.reopenTab)}</kbd>
                </button>
            )}
        </nav>
    );
}
