/*
 * Renders the small line of signs beside a tab's title, asking the tab's kind for what to show.
 */
import type { ReactNode } from "react";
import { EngineSign, Mark } from "../pieces/Signs.tsx";
import type { RestoredTab } from "../tabs/restoredTab.ts";
import type { TabKind } from "../tabs/tabKind.ts";

/** A tab's connection or folder, and its state. */
export function TabSigns({ id, restored }: { id: string; restored: RestoredTab & { kind: TabKind<unknown> } }): ReactNode {
    // This is a hook that the kind supplies, so a mounted instance must keep its kind: React
    // expects the same hooks on each render.
    const { engine, place, isConnected, mark } = restored.kind.useSigns(id, restored.state);
    return (
        <small>
            {engine && <EngineSign engine={engine} isConnected={isConnected} />}
            <span>{place}</span>
            {mark && <Mark kind={mark} />}
        </small>
    );
}
