/*
 * Registers the comparison as a kind of tab: how one begins, is restored and drawn, which signs
 * and commands it has, and whether it may close. The user's choices travel in the tab's state,
 * which the commands receive as an argument, while the running or finished comparison sits in the
 * compare store under the tab's id. Commands and closing ask that store whether rows are being
 * changed, since the sides must stay as they are until that ends.
 */
import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import { setTabState } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { isReady, NO_ROWS, restoreCompareState, usualOptions, type DataCompareState } from "./compareState.ts";
import { chooseAnew, compare, compareTabOf, isChanging, useCompareTab } from "./compareStore.ts";

const DataCompareTab = lazy(() => import("./DataCompareTab.tsx"));

export const compareTab: TabKind<DataCompareState> = {
    name: "Comparison",
    icon: "comparison",
    beginnings: [
        {
            label: "Compare rows",
            state: { pairs: [{ target: NO_ROWS, source: NO_ROWS }], options: usualOptions },
        },
    ],
    restore: restoreCompareState,
    useSigns(id, { target, source }) {
        const own = useConnection(target?.connection);
        const other = useConnection(source?.connection);
        const { comparison } = useCompareTab(id);
        // Work hides failure: a pair that fails while others are still being compared marks the
        // tab as failed only once the phase is "compared".
        const isWorking = comparison !== undefined && comparison.phase !== "compared";
        const hasFailed = comparison?.failure !== undefined || comparison?.pairs.some(({ failure }) => failure !== undefined);
        return {
            engine: own?.engine,
            place: [own, other].flatMap((connection) => connection?.name ?? []).join(", "),
            ...(isWorking ? { mark: "running" } : hasFailed ? { mark: "failed" } : {}),
        };
    },
    commands: {
        compareRows: {
            label: "Compare all rows",
            keys: ["F5"],
            // A comparison that is still reading doesn't block this, because compare cancels it
            // before starting the next one.
            applies: (id, state) => isReady(state) && !isChanging(id),
            run: (id, state) => void compare(id, state),
        },
        stopComparing: {
            label: "Stop comparing",
            keys: ["Alt+Break"],
            // The store clears cancel when the work ends, so its presence tells whether there is
            // something to stop.
            applies: (id) => compareTabOf(id).cancel !== undefined,
            run: (id) => compareTabOf(id).cancel?.(),
        },
        swapSides: {
            label: "Swap the sides: change the other one",
            applies: (id, { target, source }) => target !== undefined && source !== undefined && !isChanging(id),
            run(id, { target, source, pairs, ...state }) {
                // Must come before the swap, because the result and its ticks describe the old
                // target.
                chooseAnew(id);
                // Columns matched by hand turn around with their pair: target id with source
                // product_id becomes target product_id with source id, and isKey stays. Pairs
                // without columns get none, so they are still matched automatically.
                setTabState(id, {
                    ...state,
                    target: source,
                    source: target,
                    pairs: pairs.map((pair) => ({
                        target: pair.source,
                        source: pair.target,
                        ...(pair.columns && {
                            columns: pair.columns.map(({ isKey, ...column }) => ({ target: column.source, source: column.target, isKey })),
                        }),
                    })),
                });
            },
        },
    },
    // Only changes hold the tab open. A comparison that merely reads is cancelled by the store's
    // onTabClosed handler, which also cancels the changes after "stop".
    async mayClose(id) {
        if (!isChanging(id)) {
            return true;
        }
        const answer = await ask({
            title: "Stop changing rows?",
            text: "The changes are one transaction. If the tab closes now, the server rolls them back, unless it is already committing them.",
            stay: "Continue",
            choices: [{ id: "stop", label: "Stop and close", kind: "danger" }],
        });
        return answer === "stop";
    },
    render: (props) => <DataCompareTab {...props} />,
};
