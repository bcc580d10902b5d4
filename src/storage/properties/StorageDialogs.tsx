/*
 * Shows the dialog that `useStorageDialog` reports as open, or nothing. Its `is` field picks the
 * component, and the props come from the same value. Each dialog's code is loaded when it is first
 * shown.
 */
import { lazy, Suspense, type ReactNode } from "react";
import { useStorageDialog } from "./storageDialogs.ts";

const SignDialog = lazy(() => import("./SignDialog.tsx"));
const AclDialog = lazy(() => import("../acl/AclDialog.tsx"));
const AccessDialog = lazy(() => import("./AccessDialog.tsx"));
const CopyDiskDialog = lazy(() => import("../../disks/CopyDiskDialog.tsx"));
const UploadDiskDialog = lazy(() => import("../../disks/UploadDiskDialog.tsx"));

/** Rendered once per window. */
export function StorageDialogs(): ReactNode {
    const { open } = useStorageDialog();
    // Suspense has no fallback, so nothing is visible while a dialog loads. A sign target with
    // different JSON gets a new key, which resets that dialog's state.
    return (
        open && (
            <Suspense>
                {open.is === "sign" && <SignDialog key={JSON.stringify(open.target)} target={open.target} />}
                {open.is === "access" && <AccessDialog {...open} />}
                {open.is === "acl" && <AclDialog {...open.place} />}
                {open.is === "copyDisk" && <CopyDiskDialog {...open} />}
                {open.is === "uploadDisk" && <UploadDiskDialog {...open} />}
            </Suspense>
        )
    );
}
