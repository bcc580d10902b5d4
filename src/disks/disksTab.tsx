/*
 * Defines the tab that lists managed disks: how it is opened, restored, labelled and rendered, and
 * which commands it has. The tab's state holds only ids, while the disks themselves are looked up
 * in the disk store whenever they are needed. The commands pass that state on to the store and the
 * transfers, and their `applies` checks decide from the same lookups whether they can run.
 */
import { lazy } from "react";
import type { StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { useAzureSettings } from "../storage/azureSettings.ts";
import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { disksOf, readDisks, useDisks, useSubscription, type DiskPlace } from "./diskStore.ts";
import { copyDisk, downloadDisk, uploadVhd } from "./diskTransfers.ts";
import { diskId } from "./diskWords.ts";

export interface DisksTabState extends DiskPlace {
    /** The full id of a disk or snapshot. */
    chosen?: string;
}

const kind = "disks";

/** Shows the disks that the account's sign-in can see, in an existing tab if there is one. */
export function openDisks({ signIn = "" }: StorageAccount): void {
    // Only the sign-in is compared, so storage accounts that share one also share a tab, whatever
    // subscription it shows. Accounts without a sign-in count as having the empty one.
    const open = useWorkspaceStore.getState().tabs.find((tab) => tab.kind === kind && (tab.state as DisksTabState).signIn === signIn);
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab(kind, "Disks", { signIn } satisfies DisksTabState), "Disks");
    }
}

/**
 * Undefined while no list is loaded, when nothing is chosen, and when the chosen disk is no longer
 * in the list.
 */
export const chosenDisk = (state: DisksTabState) => disksOf(state).disks?.find((disk) => diskId(disk) === state.chosen);

/**
 * The page's code is loaded when a disk tab is first rendered, so registering the tab kind doesn't
 * wait for it.
 */
const DisksPage = lazy(() => import("./DisksPage.tsx"));

export const disksTab: TabKind<DisksTabState> = {
    name: "Disks",
    icon: "drive",
    // Disk tabs are opened from a storage account.
    beginnings: [],
    restore(stored) {
        // The stored value can have any shape, so only strings are kept: `{ signIn: 5, chosen: "x"
        // }` becomes `{ signIn: "", chosen: "x" }`. Null gives just the empty sign-in.
        const { signIn, subscription, chosen } = (stored ?? {}) as Partial<Record<keyof DisksTabState, unknown>>;
        return {
            signIn: typeof signIn === "string" ? signIn : "",
            ...(typeof subscription === "string" && { subscription }),
            ...(typeof chosen === "string" && { chosen }),
        };
    },
    useSigns(_, state) {
        const subscription = useSubscription(state);
        const user = useAzureSettings(({ signIns }) => signIns.find(({ id }) => id === state.signIn)?.user);
        const { isComing } = useDisks(state);
        return { engine: "azure", place: subscription?.name ?? user ?? "its sign-in is gone", mark: isComing ? "running" : undefined };
    },
    commands: {
        readDisks: { label: "Refresh the disks", keys: ["F5"], run: (_, state) => void readDisks(state) },
        uploadVhd: {
            label: "Upload a VHD…",
            applies: (_, state) => disksOf(state).places !== undefined,
            run: (_, state) => void uploadVhd(state),
        },
        downloadDisk: {
            label: "Download as VHD…",
            applies: (_, state) => chosenDisk(state) !== undefined,
            // The `!` relies on `applies` having found the disk for the same state.
            run: (_, state) => void downloadDisk(state, chosenDisk(state)!),
        },
        copyDisk: {
            label: "Copy…",
            applies: (_, state) => chosenDisk(state) !== undefined && disksOf(state).places !== undefined,
            run: (_, state) => copyDisk(state, chosenDisk(state)!),
        },
    },
    render: (props) => <DisksPage {...props} />,
};
