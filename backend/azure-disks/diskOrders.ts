import type { IfThere } from "../azure-storage/transfers/transferManagerTypes.ts";
import type { DiskCopyApproval } from "../copyPolicy.ts";
import type { AzureDiskReference } from "../diskReference.ts";

interface DiskOrder {
    /** The id of the sign-in that gives access to the disks. */
    signIn: string;
}

/** The properties of a new disk. */
export interface NewDisk {
    ref: AzureDiskReference;
    region: string;
    /** "Premium_LRS" */
    sku: string;
    zone?: string;
}

export interface DiskCopyOrder extends DiskOrder {
    kind: "diskCopy";
    from: AzureDiskReference;
    to: NewDisk;
    /** What the user has seen of the source. If that has changed, nothing is copied. */
    approval: DiskCopyApproval;
}

export interface DiskDownloadOrder extends DiskOrder {
    kind: "diskDownload";
    from: AzureDiskReference;
    /** The full local path of the VHD. */
    to: string;
    ifThere: IfThere;
}

export interface DiskUploadOrder extends DiskOrder {
    kind: "diskUpload";
    /** The full local path of the VHD. */
    from: string;
    to: NewDisk;
    /** For a disk with an operating system. Missing for data disks. */
    system?: { type: "Windows" | "Linux"; generation: "V1" | "V2" };
}
