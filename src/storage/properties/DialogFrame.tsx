import { Dialog } from "radix-ui";
import type { ReactNode } from "react";
import { useClearStuckBodyPointerEventsOnUnmount } from "../../pieces/useClearStuckBodyPointerEventsOnUnmount.ts";
import { useReturningFocus } from "../../pieces/useReturningFocus.ts";
import { closeStorageDialog } from "./storageDialogs.ts";
import "./storageProperties.css";

export function DialogFrame({ title, className = "", children }: { title: string; className?: string; children: ReactNode }): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const returnFocus = useReturningFocus();
    return (
        <Dialog.Root open onOpenChange={(open) => open || closeStorageDialog()}>
            <Dialog.Portal>
                <Dialog.Overlay className="overlay" />
                <Dialog.Content className={`dialog ${className}`} aria-describedby={undefined} onCloseAutoFocus={returnFocus}>
                    <Dialog.Title>{title}</Dialog.Title>
                    {children}
                </Dialog.Content>
            </Dialog.Portal>
        </Dialog.Root>
    );
}
