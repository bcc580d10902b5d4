/*
 * Provides the form for a new disk that the copy and upload dialogs share, and the hook that holds
 * its draft. The dialog owns the draft and passes it in, so it can react to a changed region or
 * group itself, while the form reports edits as partial changes. On submitting, the form closes
 * the dialog and hands the finished order to the caller, which starts the transfer.
 */
import { Dialog } from "radix-ui";
import { useState, type ReactNode } from "react";
import type { NewDisk } from "../../backend/azure-disks/diskOrders.ts";
import { ChoiceRow, TextRow } from "../pieces/formRows.tsx";
import { closeStorageDialog } from "../storage/properties/storageDialogs.ts";
import { disksOf, subscriptionOf, useDisks, type DiskPlace } from "./diskStore.ts";
import { diskTypes, nameProblem, typeText } from "./diskWords.ts";
import "./disks.css";

/**
 * Region and type hold Azure's names, not the titles shown to the user. The group should be
 * spelled as in the list of groups, because the choice is matched by that key.
 */
export interface DiskDraft {
    name: string;
    region: string;
    group: string;
    sku: string;
}

interface Props {
    place: DiskPlace;
    draft: DiskDraft;
    change: (changed: Partial<DiskDraft>) => void;
    /** The label of the button. */
    verb: string;
    /** Whether the disk can be created, apart from the fields in this form. */
    mayStart?: boolean;
    /**
     * Called after the dialog has been closed, so it can't rely on the dialog to show a failure.
     */
    start: (disk: NewDisk) => void;
    /** Additional fields. */
    rows?: ReactNode;
    /** Content below the fields. */
    children?: ReactNode;
}

export function useDiskDraft(first: DiskDraft): [DiskDraft, Props["change"]] {
    // The argument counts only on the first render; later values are ignored.
    const [draft, setDraft] = useState(first);
    // Merging into the latest draft lets two changes in quick succession both survive. Changing
    // only the region keeps the name, group and type.
    return [draft, (changed) => setDraft((before) => ({ ...before, ...changed }))];
}

/** Names in Azure are case-insensitive. */
const isSame = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/**
 * Compares with the disks read so far, so a disk created elsewhere since then isn't noticed here.
 * The name "Data" in "Shop" clashes with "data" in "shop", but not with a snapshot of that name or
 * a disk in another group.
 */
function problemOf(place: DiskPlace, { name, group }: DiskDraft): string | undefined {
    const isTaken = disksOf(place).disks?.some(
        ({ ref }) => ref.kind === "disk" && isSame(ref.name, name) && isSame(ref.resourceGroup, group),
    );
    return isTaken ? `There is already a disk ${name} in ${group}.` : nameProblem(name);
}

/** Asks for the name, location and type of a new disk. */
export function NewDiskForm({ place, draft, change, verb, mayStart = true, start, rows, children }: Props): ReactNode {
    const { name, region, group, sku } = draft;
    // The places must have been read before this form is shown, as the choices below assume them.
    // Subscribing also repeats the name check when the list changes.
    const { places } = useDisks(place);
    const problem = problemOf(place, draft);
    // Trimming on every edit turns a pasted " data " into "data". The current type is added to the
    // choices in case it isn't one of the usual ones, as can happen with a copied disk.
    return (
        <form
            onSubmit={(event) => {
                // Without this the browser would submit the form itself and reload the page.
                event.preventDefault();
                closeStorageDialog();
                // The subscription is resolved here, because the place may leave it open. The kind
                // is fixed: a copy of a snapshot becomes a disk too.
                const ref = { kind: "disk", subscriptionId: subscriptionOf(place)!.id, resourceGroup: group, name } as const;
                start({ ref, region, sku });
            }}
        >
            <div className="form">
                <TextRow
                    label="Name"
                    value={name}
                    onValue={(value) => change({ name: value.trim() })}
                    autoFocus
                    aria-invalid={problem !== undefined}
                    hint={problem && <span className="failed">{problem}</span>}
                />
                <ChoiceRow
                    label="Region"
                    choices={Object.fromEntries(places!.regions.map((one) => [one.name, one.title]))}
                    value={region}
                    onValue={(value) => change({ region: value })}
                />
                <ChoiceRow
                    label="Resource group"
                    choices={Object.fromEntries(places!.groups.map((one) => [one, one]))}
                    value={group}
                    onValue={(value) => change({ group: value })}
                />
                <ChoiceRow
                    label="Type"
                    choices={{ ...diskTypes, [sku]: typeText(sku) }}
                    value={sku}
                    onValue={(value) => change({ sku: value })}
                />
                {rows}
            </div>
            {children}
            <footer>
                <Dialog.Close type="button" className="plain-button">
                    Don't create it
                </Dialog.Close>
                <button type="submit" className="push-button" disabled={problem !== undefined || !mayStart}>
                    {verb}
                </button>
            </footer>
        </form>
    );
}
