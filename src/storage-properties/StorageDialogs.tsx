/*
 * Shows the storage dialog that is open, if there is one, and loads its code when it is first
 * needed.
 */
import { lazy, Suspense, type ReactNode } from "react";
import { useStorageDialog } from "./storageDialogs.ts";

const SignDialog = lazy(() => import("./SignDialog.tsx"));
const AccessDialog = lazy(() => import("./AccessDialog.tsx"));

/** Stands once in the window. */
export function StorageDialogs(): ReactNode {
    // Another target gives the sign dialog another key, and so fresh state.
    const { open } = useStorageDialog();
    return (
        open && (
            <Suspense>
                {open.is === "sign" ? <SignDialog key={JSON.stringify(open.target)} target={open.target} /> : <AccessDialog {...open} />}
            </Suspense>
        )
    );
}
