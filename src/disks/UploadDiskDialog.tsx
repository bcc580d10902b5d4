/*
 * Asks where a chosen VHD should go and what it contains, then starts the upload. It wraps the
 * shared form for new disks, adds a row for the contents, and guesses the first values from the
 * file's name and the disks already read. The size only labels the button.
 */
import { useState, type ReactNode } from "react";
import type { DiskUploadOrder } from "../../backend/azure-disks/diskOrders.ts";
import { ChoiceRow } from "../pieces/formRows.tsx";
import { sizeText } from "../files/fileFacts.ts";
import { nameOfPath } from "../files/paths.ts";
import { DialogFrame } from "../storage/properties/DialogFrame.tsx";
import { disksOf, groupNamed, type DiskPlace } from "./diskStore.ts";
import { startUpload } from "./diskTransfers.ts";
import { NewDiskForm, useDiskDraft } from "./NewDiskForm.tsx";

/** What the disk can contain. Azure needs to know this before a machine can start from it. */
const systems: Record<string, { words: string; system?: DiskUploadOrder["system"] }> = {
    data: { words: "Data only" },
    windows2: { words: "Windows, boots with UEFI", system: { type: "Windows", generation: "V2" } },
    windows1: { words: "Windows, boots with BIOS", system: { type: "Windows", generation: "V1" } },
    linux2: { words: "Linux, boots with UEFI", system: { type: "Linux", generation: "V2" } },
    linux1: { words: "Linux, boots with BIOS", system: { type: "Linux", generation: "V1" } },
};

interface Props {
    place: DiskPlace;
    path: string;
    /** In bytes. */
    size: number;
}

export default function UploadDiskDialog({ place, path, size }: Props): ReactNode {
    const file = nameOfPath(path);
    // A single look at the store without subscribing is enough, since the values only seed the
    // draft.
    const { disks = [], places } = disksOf(place);
    // A key of the table above. "data" has no system, so the upload is then started with
    // undefined.
    const [held, setHeld] = useState("data");
    // The ending is removed in any case, and each run of characters outside letters, digits, "_",
    // "." and "-" becomes one hyphen: "My disk (2).VHD" gives "My-disk-2-". Region and group
    // follow the first disk in the list, or else the first ones the subscription offers.
    const [draft, change] = useDiskDraft({
        name: file.replace(/\.vhd$/i, "").replaceAll(/[^\w.-]+/g, "-"),
        // The region of the existing disks.
        region: disks[0]?.location ?? places!.regions[0]?.name ?? "",
        group: groupNamed(place, disks[0]?.ref.resourceGroup) ?? places!.groups[0] ?? "",
        sku: "Premium_LRS",
    });
    // Without a resource group the button stays disabled and the message below the fields tells
    // why.
    return (
        <DialogFrame title={`Upload ${file} as a managed disk`}>
            <NewDiskForm
                place={place}
                draft={draft}
                change={change}
                verb={`Upload ${sizeText(size)}`}
                mayStart={draft.group !== ""}
                start={(to) => void startUpload(place, path, to, systems[held]!.system)}
                rows={
                    <ChoiceRow
                        label="Holds"
                        choices={Object.fromEntries(Object.entries(systems).map(([id, { words }]) => [id, words]))}
                        value={held}
                        onValue={setHeld}
                    />
                }
            >
                {draft.group === "" && <p className="failed">The subscription has no resource group. Create one in Azure first.</p>}
            </NewDiskForm>
        </DialogFrame>
    );
}
