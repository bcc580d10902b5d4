/*
 * Shows the import or the export dialog, whichever the shared store names, and loads the code of
 * each one when it is first rendered.
 */
import { lazy, Suspense, type ReactNode } from "react";
import { useTransferDialog } from "./transferDialogs.ts";

const ImportDialog = lazy(() => import("./ImportDialog.tsx"));
const ExportDialog = lazy(() => import("./ExportDialog.tsx"));

/** Rendered once in the window. */
export function TransferDialogs(): ReactNode {
    const { open } = useTransferDialog();
    return open && <Suspense>{open.is === "import" ? <ImportDialog /> : <ExportDialog chosen={open.chosen} />}</Suspense>;
}
