/*
 * Defines the tab in which a clone is prepared, started and followed. Stored choices are restored
 * into its state, while the run itself is kept elsewhere under the tab's id, so signs and commands
 * look it up by that id. The two commands never apply together: starting requires that the tab has
 * no run, cancelling that its run is under way.
 */
import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import type { TabKind, TabSigns } from "../tabs/tabKind.ts";
import { serverOf, whyNotClone } from "./clonePlan.ts";
import { cloneRequests } from "./cloneRequests.ts";
import { cloneOf, differing, isUnderWay, startClone, useClone } from "./cloneRuns.ts";
import { restoreClone, type CloneState } from "./cloneState.ts";
import { seenIn } from "./seenDatabases.ts";

const ClonePage = lazy(() => import("./ClonePage.tsx"));

function useCloneSigns(id: string, state: CloneState): TabSigns {
    const server = useConnection(serverOf(state));
    const shown = useClone(id);
    // What the page said before the start doesn't count as a failure.
    const { missing = [], warnings = [] } = seenIn(id).database ?? {};
    const announced = new Set([...missing, ...warnings]);
    // Even a clone that succeeded is marked as failed if a table differs from the original or a
    // note appears that wasn't announced.
    const hasFailed =
        shown
        && (shown.run.status === "failed" || differing(shown.tables).length > 0 || shown.run.notes.some((note) => !announced.has(note)));
    return {
        ...(server && { engine: server.engine }),
        place: server?.name ?? "no database yet",
        mark: shown && (isUnderWay(shown.run) ? "running" : hasFailed ? "failed" : undefined),
    };
}

export const cloneTab: TabKind<CloneState> = {
    name: "Clone",
    icon: "clone",
    // The tab is opened from a database in the tree.
    beginnings: [],
    restore: restoreClone,
    useSigns: useCloneSigns,
    commands: {
        startClone: {
            label: "Clone the database",
            keys: ["Ctrl+Enter"],
            // A run that has ended also blocks a new start until it is forgotten.
            applies: (id, state) => cloneOf(id) === undefined && whyNotClone(state, seenIn(id).database?.tables) === undefined,
            run: (id, state) => void startClone(id, state),
        },
        cancelClone: {
            label: "Cancel the clone and remove the copy",
            keys: ["Alt+Break"],
            // The status "cancelling" doesn't count, so a clone can't be cancelled twice from
            // here.
            applies: (id) => cloneOf(id)?.run.status === "running",
            run: (id) => void cloneRequests.cancel(id, false),
        },
    },
    render: (props) => <ClonePage {...props} />,
};
