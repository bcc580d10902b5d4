/*
 * Shows the disks and snapshots of one subscription, with a panel for the chosen one and a status
 * line below. The page starts a reading when the sign-in or subscription changes, and the result
 * arrives through the shared store rather than as a return value. Choosing a row or a subscription
 * only replaces the tab's state, from which everything else is derived. While a listed disk is
 * still being copied, the list is read again on a timer.
 */
import { useEffect, type ReactNode } from "react";
import type { Disk } from "../../backend/azure-disks/diskPort.ts";
import { changeText, sizeText } from "../files/fileFacts.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { ListTable, type ListColumn } from "../pieces/ListTable.tsx";
import { MenuButton, openMenu } from "../pieces/menus.tsx";
import { EngineSign, Ring, Track } from "../pieces/Signs.tsx";
import { useAzureSettings } from "../storage/azureSettings.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { readDisks, regionName, stopReadingDisks, useDisks, useSubscription, useSubscriptions, type DiskPlace } from "./diskStore.ts";
import { chosenDisk, type DisksTabState } from "./disksTab.tsx";
import { copyDisk, downloadDisk } from "./diskTransfers.ts";
import { copiedShare, diskId, stateText, summaryOf, typeText } from "./diskWords.ts";
import "./disks.css";

/** How often the progress of copies is checked (ms). */
const lookAgain = 15_000;

function SubscriptionChoice({ state, setState }: Pick<TabProps<DisksTabState>, "state" | "setState">): ReactNode {
    // This is the subscription actually in use: if the state names none, or one that isn't
    // visible, it is the first visible one. The mark in the menu therefore agrees with the list.
    const subscription = useSubscription(state);
    // Until the subscriptions have been read the list is empty, which disables the button.
    const all = useSubscriptions(state.signIn) ?? [];
    return (
        <MenuButton
            entries={() =>
                all.map(({ id, name }) => ({
                    label: name,
                    isChosen: id === subscription?.id,
                    // The state is built anew instead of being spread, so the row chosen in the
                    // previous subscription is dropped.
                    run: () => setState({ signIn: state.signIn, subscription: id }),
                }))
            }
        >
            <button type="button" className="connection" data-hint="Change the subscription" disabled={all.length === 0}>
                <EngineSign engine="azure" isConnected={subscription !== undefined} />
                <span>{subscription?.name ?? "No subscription yet"}</span>
                <Icon name="choose" />
            </button>
        </MenuButton>
    );
}

const State = ({ disk }: { disk: Disk }): ReactNode => {
    // The share is a fraction, and undefined if no copy is in progress. It is rounded down: 0.996
    // shows as 99 %, so 100 % doesn't appear before the share reaches 1.
    const share = copiedShare(disk);
    return share === undefined ? (
        <span data-hint={disk.copyFailure}>{stateText(disk)}</span>
    ) : (
        <span className="disk-copying">
            <Ring label="Copying" />
            <Track share={share} label={`Copying ${disk.ref.name}`} />
            {Math.floor(100 * share)} %
        </span>
    );
};

/**
 * Needs the place because region titles are looked up in its reading. That lookup doesn't
 * subscribe to the store; the titles appear because the component that builds the columns
 * subscribes and renders again once the places arrive.
 */
const columnsOf = (place: DiskPlace): ListColumn<Disk>[] => [
    { title: "Name", show: ({ ref }) => ref.name },
    { title: "Kind", show: ({ ref }) => (ref.kind === "disk" ? "Disk" : "Snapshot") },
    { title: "Size", is: "number", show: ({ size }) => sizeText(size) },
    { title: "State", show: (disk) => <State disk={disk} /> },
    { title: "Region", show: ({ location = "" }) => regionName(place, location) },
    { title: "Group", isRare: true, show: ({ ref }) => ref.resourceGroup },
    { title: "Used by", is: "fills", show: ({ usedBy }) => usedBy.join(", ") },
];

function ChosenDisk({ disk }: { disk: Disk }): ReactNode {
    const { ref, sku, osType, zone, isIncremental } = disk;
    // Facts that don't apply come out as false or undefined and are filtered out before joining. A
    // disk with only a zone of 1 and the group "shop" gives "zone 1, resource group shop".
    const facts = [
        sku && typeText(sku),
        isIncremental && "contains only changes since the previous snapshot",
        osType && `contains ${osType}`,
        zone && `zone ${zone}`,
        `resource group ${ref.resourceGroup}`,
        disk.dataAccessAuthMode === "AzureActiveDirectory" && "data access requires signing in",
        disk.networkAccessPolicy === "DenyAll" && "no access over the network",
        disk.networkAccessPolicy === "AllowPrivate" && "access only through a private endpoint",
    ];
    return (
        <section ref={keepFree} className="panel chosen-disk" data-region="panel" aria-label="The chosen disk">
            <div className="panel-head">
                <h2>{ref.name}</h2>
                <span className="push" />
                <CommandButton command="downloadDisk" icon="export" kind="plain">
                    Download as VHD…
                </CommandButton>
                <CommandButton command="copyDisk" icon="copy" kind="plain">
                    Copy…
                </CommandButton>
            </div>
            <p className="muted selectable">{facts.filter(Boolean).join(", ")}</p>
        </section>
    );
}

function Disks({ state, setState }: TabProps<DisksTabState>): ReactNode {
    const { disks, places, at, failure, isComing } = useDisks(state);
    // Undefined if the settings no longer contain the sign-in; the status line then leaves the
    // user out.
    const user = useAzureSettings(({ signIns }) => signIns.find(({ id }) => id === state.signIn)?.user);
    // A list that hasn't arrived yet counts as not copying.
    const isCopying = disks?.some((disk) => copiedShare(disk) !== undefined) ?? false;
    useEffect(() => {
        // The wait starts only when no reading is in progress, so a slow reading isn't cancelled
        // by this timer. Each reading sets isComing and clears it at the end, which runs the
        // effect again and arms the next wait. This also holds after a failed or stopped reading,
        // as the old list still contains the copying disk. Choosing another row replaces the state
        // and restarts the 15 seconds.
        const timer = isCopying && !isComing ? setTimeout(() => void readDisks(state), lookAgain) : undefined;
        // Clearing an undefined timer does nothing, so the cleanup needs no check.
        return () => clearTimeout(timer);
    }, [isCopying, isComing, state]);
    // The whole page is given to waiting or failure only while there is no list at all. Once there
    // is one, it stays visible and a failure moves to the status line.
    if (!disks) {
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> Asking Azure for the disks
                <button type="button" className="plain-button" onClick={() => stopReadingDisks(state)}>
                    Stop
                </button>
            </p>
        ) : (
            <FailedNotice why={failure}>
                <CommandButton command="readDisks" icon="refresh" kind="next">
                    Try again
                </CommandButton>
            </FailedNotice>
        );
    }
    // May be undefined. The table's index is then -1 and the panel is left out. Because indexOf
    // compares by identity, the chosen disk has to be the very object in the list.
    const disk = chosenDisk(state);
    // Copying is offered only once the places are known, since the form reads its regions and
    // groups from them. In the status line, a failure without a reading time means that some pages
    // arrived but the list was never completed, hence "This may not be all".
    return (
        <>
            <div className="disk-list" data-region="content">
                {disks.length === 0 ? (
                    <p className="opening muted">There are no disks or snapshots in this subscription.</p>
                ) : (
                    <ListTable
                        label="Disks and snapshots"
                        isFirst
                        columns={columnsOf(state)}
                        rows={disks}
                        chosen={disks.indexOf(disk!)}
                        choose={(row) => setState({ ...state, chosen: diskId(row) })}
                        offer={(event, row) =>
                            openMenu(event, [
                                { label: "Download as VHD…", icon: "export", run: () => void downloadDisk(state, row) },
                                places && { label: "Copy…", icon: "copy", run: () => copyDisk(state, row) },
                                { label: "Copy its id", run: () => void navigator.clipboard.writeText(diskId(row)) },
                            ])
                        }
                    />
                )}
            </div>
            {disk && <ChosenDisk disk={disk} />}
            <footer className="script-status">
                <span>{summaryOf(disks)}</span>
                {isComing && (
                    <span role="status">
                        <Ring /> Reading
                    </span>
                )}
                {failure !== undefined && (
                    <span className="failed" role="alert" data-hint={failure}>
                        <Icon name="failed" /> {at === undefined ? "This may not be all" : "Can't be refreshed"}: {failure}
                    </span>
                )}
                <span className="status-position">
                    {at !== undefined && `Read at ${changeText(at)}`}
                    {user && `, as ${user}`}
                </span>
            </footer>
        </>
    );
}

export default function DisksPage(props: TabProps<DisksTabState>): ReactNode {
    const { state, setState } = props;
    const { signIn, subscription } = state;
    // Depends on the two ids and not on the state object, because choosing a row creates a new
    // state and would otherwise read everything again. The effect returns no cleanup, so a reading
    // continues when the page is closed and its result still reaches the store.
    useEffect(() => void readDisks({ signIn, subscription }), [signIn, subscription]);
    // Loads the disks and places, which the buttons depend on.
    useDisks(state);
    return (
        <div className="disks-page">
            <div className="bar" data-region="bar">
                <SubscriptionChoice state={state} setState={setState} />
                <span className="push" />
                <CommandButton command="uploadVhd" icon="upload">
                    Upload a VHD…
                </CommandButton>
                <CommandButton command="readDisks" icon="refresh" />
            </div>
            <Disks {...props} />
        </div>
    );
}
