/*
 * Lets the user copy a disk or snapshot, after asking Azure what a copy to the chosen region would
 * involve. The draft drives the question: picking another region cancels the pending request and
 * sends a new one. A plan with an approval enables the button, and the approval is handed on when
 * the copy starts. A plan with a refusal is shown as an error, with a way back to the original
 * region if another one was picked.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { Disk } from "../../backend/azure-disks/diskPort.ts";
import type { DiskCopyPlan } from "../../backend/azure-disks/requests.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { DialogFrame } from "../storage/properties/DialogFrame.tsx";
import { diskRequests, groupNamed, regionName, type DiskPlace } from "./diskStore.ts";
import { startCopy } from "./diskTransfers.ts";
import { NewDiskForm, useDiskDraft } from "./NewDiskForm.tsx";

/** Returns what a copy to the region involves. Undefined while Azure is being asked. */
function usePlan({ signIn }: DiskPlace, disk: Disk, region: string): DiskCopyPlan | undefined {
    // The region is kept with its plan so that an answer can be matched to the region it was asked
    // for.
    const [known, setKnown] = useState<{ region: string; plan: DiskCopyPlan }>();
    useEffect(() => {
        const asking = diskRequests.planCopy(signIn, disk.ref, region);
        // A failed request is turned into a refusal, so the dialog has one way of showing why a
        // copy can't start.
        asking.then(
            (plan) => setKnown({ region, plan }),
            (error: Error) => setKnown({ region, plan: { refusal: error.message } }),
        );
        return () => asking.cancel();
    }, [signIn, disk, region]);
    // Right after a change the state still holds the previous region's answer. With a plan known
    // for "westeurope" and "northeurope" just picked, this returns undefined, so the old approval
    // can't start a copy to the new region.
    return known?.region === region ? known.plan : undefined;
}

export default function CopyDiskDialog({ place, disk }: { place: DiskPlace; disk: Disk }): ReactNode {
    const { ref, location = "", sku = "" } = disk;
    // A snapshot's own type only describes how it is stored.
    const type = ref.kind === "disk" ? sku : "Premium_LRS";
    // These values only seed the draft. The group is looked up because the form's choices are
    // keyed by the group's own spelling; the disk's spelling is the fallback.
    const [draft, change] = useDiskDraft({
        name: `${ref.name}-copy`,
        region: location,
        group: groupNamed(place, ref.resourceGroup) ?? ref.resourceGroup,
        sku: type,
    });
    const plan = usePlan(place, disk, draft.region);
    // Undefined while waiting and after a refusal. Both keep the button disabled, which is what
    // lets the start handler assert that an approval exists.
    const approval = plan && "approval" in plan ? plan.approval : undefined;
    const isNear = draft.region === location;
    // Only locally redundant disks can be bound to a zone. Such a copy stays in the zone of the original.
    const zone = isNear && draft.sku.endsWith("_LRS") ? disk.zone : undefined;
    return (
        <DialogFrame title={`Copy ${ref.name}`}>
            <NewDiskForm
                place={place}
                draft={draft}
                change={change}
                verb={isNear ? "Copy" : `Copy to ${regionName(place, draft.region)}`}
                mayStart={approval !== undefined}
                start={(to) => void startCopy(place, disk, { ...to, ...(zone && { zone }) }, approval!)}
            >
                {!plan && (
                    <p className="dialog-waiting">
                        <Ring /> Asking Azure
                    </p>
                )}
                {plan && "refusal" in plan && (
                    <div className="copy-refused" role="alert">
                        <p className="failed">
                            <Icon name="failed" />
                            <span>{plan.refusal}</span>
                        </p>
                        {!isNear && (
                            <button type="button" className="plain-button" onClick={() => change({ region: location })}>
                                Stay in {regionName(place, location)}
                            </button>
                        )}
                    </div>
                )}
                {plan && "lines" in plan && (
                    <ul className="copy-lines muted">
                        {plan.lines.map((line) => (
                            <li key={line}>{line}</li>
                        ))}
                    </ul>
                )}
            </NewDiskForm>
        </DialogFrame>
    );
}
