/*
 * Gives the import and export dialogs their modal frame, and a status line for slow work. The
 * frame counts as open for as long as it is mounted and has no open state of its own. To close it
 * means to clear the shared store, after which the dialog is no longer rendered.
 */
import { Dialog } from "radix-ui";
import type { ReactNode } from "react";
import { Ring } from "../pieces/Signs.tsx";
import { useClearStuckBodyPointerEventsOnUnmount } from "../pieces/useClearStuckBodyPointerEventsOnUnmount.ts";
import { useReturningFocus } from "../pieces/useReturningFocus.ts";
import { closeTransfer } from "./transferDialogs.ts";
import "./transfer.css";

/** Shows what a dialog is waiting for, if it takes a while. */
export const Waiting = ({ children }: { children: ReactNode }): ReactNode => (
    <p className="transfer-waiting" role="status">
        <Ring />
        {children}
    </p>
);

/** The frame of the import and export dialogs. */
export function TransferFrame({ title, children }: { title: string; children: ReactNode }): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const returnFocus = useReturningFocus();
    // Radix only asks for the change, for example on Escape; a request to close is passed on to
    // the store.
    return (
        <Dialog.Root open onOpenChange={(open) => open || closeTransfer()}>
            <Dialog.Portal>
                <Dialog.Overlay className="overlay" />
                <Dialog.Content className="dialog transfer-dialog" aria-describedby={undefined} onCloseAutoFocus={returnFocus}>
                    <Dialog.Title>{title}</Dialog.Title>
                    {children}
                </Dialog.Content>
            </Dialog.Portal>
        </Dialog.Root>
    );
}
