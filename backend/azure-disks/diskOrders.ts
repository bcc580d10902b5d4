import type { IfThere } from "../azure-storage/transfers/transferManagerTypes.ts";
import type { DiskCopyApproval } from "../copyPolicy.ts";
import type { AzureDiskReference } from "../diskReference.ts";

interface DiskOrder {
    /** The id of the sign-in by which the disks are reached. */
    signIn: string;
}

/** How a new disk is to be. */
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
    /** What the user has seen of the source. Another one isn't copied. */
    approval: DiskCopyApproval;
}

export interface DiskDownloadOrder extends DiskOrder {
    kind: "diskDownload";
    from: AzureDiskReference;
    /** The whole local path of the VHD. */
    to: string;
    ifThere: IfThere;
}

export interface DiskUploadOrder extends DiskOrder {
    kind: "diskUpload";
    /** The whole local path of the VHD. */
    from: string;
    to: NewDisk;
    /** Of a system that starts from the disk; missing for mere data. */
    system?: { type: "Windows" | "Linux"; generation: "V1" | "V2" };
}
