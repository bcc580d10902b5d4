/*
 * Describes the structure tab to the workspace: how it is restored, labelled, commanded, closed
 * and rendered. The choices arrive as the tab's own state, while the progress of a comparison or
 * script is looked up in the structure store by the tab's id.
 */
import { lazy } from "react";
import { normalizeCompareOptions } from "../../backend/schema-compare/compareOptions.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import { setTabState } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { snapshotName, useSnapshots } from "./snapshotStore.ts";
import { isReady, restoreStructureState, type StructureState } from "./structureState.ts";
import { compareStructures, isChanging, structureTabOf, useStructureTab } from "./structureStore.ts";

const SchemaCompareTab = lazy(() => import("./SchemaCompareTab.tsx"));

export const structureTab: TabKind<StructureState> = {
    name: "Structure",
    icon: "structures",
    beginnings: [{ label: "Compare structures", state: { options: normalizeCompareOptions() } }],
    restore: restoreStructureState,
    // Hooks must run in the same order at each render, so a side that isn't chosen is passed on as
    // undefined and no call is skipped.
    useSigns(id, { target, source }) {
        const own = useConnection(target?.connection);
        const other = useConnection(source && "connection" in source ? source.connection : undefined);
        const snapshot = useSnapshots(({ snapshots }) =>
            snapshots.find((saved) => source && "snapshot" in source && saved.id === source.snapshot),
        );
        const { comparison } = useStructureTab(id);
        const isWorking = comparison !== undefined && comparison.phase !== "compared";
        // The source is named by its connection or else by its snapshot. A side that isn't chosen
        // or can't be found is left out of the label.
        const names = [own?.name, other?.name ?? (snapshot && snapshotName(snapshot))].filter(Boolean);
        return {
            engine: own?.engine,
            place: names.length > 0 ? names.join(", ") : "of two databases",
            ...(isWorking ? { mark: "running" } : comparison?.failure !== undefined ? { mark: "failed" } : {}),
        };
    },
    commands: {
        compareStructures: {
            label: "Compare the structures",
            keys: ["F5"],
            // A comparison under way can be started afresh, but a running script must not be
            // disturbed.
            applies: (id, state) => isReady(state) && !isChanging(id),
            run: (id, state) => void compareStructures(id, state),
        },
        stopStructures: {
            label: "Stop comparing the structures",
            keys: ["Alt+Break"],
            // Applies to a running script as well, because it keeps its `cancel` in the same field
            // as a comparison.
            applies: (id) => structureTabOf(id).cancel !== undefined,
            run: (id) => structureTabOf(id).cancel?.(),
        },
        swapStructures: {
            label: "Swap the sides: change the other one",
            // A snapshot can't become the side to change, since no script can run on it. A source
            // that is a snapshot therefore rules out the swap.
            applies: (id, { target, source }) => target !== undefined && source !== undefined && "connection" in source && !isChanging(id),
            run(id, { target, source, options }) {
                // The cast relies on `applies`, which has ruled out a snapshot as the source.
                const state = { target: source as StructureState["target"], source: target, options };
                setTabState(id, state);
                // A tab that has compared before does so again at once, even if that comparison
                // failed. Otherwise only the choices are swapped.
                if (structureTabOf(id).comparison) {
                    void compareStructures(id, state as StructureState);
                }
            },
        },
    },
    async mayClose(id) {
        // A comparison only reads, so it is stopped without a question. A running script needs an
        // answer first, and any answer but "stop" keeps the tab open.
        if (!isChanging(id)) {
            return true;
        }
        const answer = await ask({
            title: "Stop the script?",
            text: "It is still running. If you close the tab now, the server rolls back what it can.",
            stay: "Continue",
            choices: [{ id: "stop", label: "Stop and close", kind: "danger" }],
        });
        return answer === "stop";
    },
    render: (props) => <SchemaCompareTab {...props} />,
};
