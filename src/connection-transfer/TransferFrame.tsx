import { Dialog } from "radix-ui";
import { useRef, type ReactNode } from "react";
import { Ring } from "../pieces/Signs.tsx";
import { useClearStuckBodyPointerEventsOnUnmount } from "../pieces/useClearStuckBodyPointerEventsOnUnmount.ts";
import { closeTransfer } from "./transferDialogs.ts";
import "./transfer.css";

/** What a dialog waits for, where it isn't over at once. */
export const Waiting = ({ children }: { children: ReactNode }): ReactNode => (
    <p className="transfer-waiting" role="status">
        <Ring />
        {children}
    </p>
);

/** The dialog around an import or an export. */
export function TransferFrame({ title, children }: { title: string; children: ReactNode }): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const before = useRef(document.activeElement);
    return (
        <Dialog.Root open onOpenChange={(open) => open || closeTransfer()}>
            <Dialog.Portal>
                <Dialog.Overlay className="overlay" />
                <Dialog.Content
                    className="dialog transfer-dialog"
                    aria-describedby={undefined}
                    onCloseAutoFocus={(event) => {
                        event.preventDefault();
                        (before.current as HTMLElement | null)?.focus();
                    }}
                >
                    <Dialog.Title>{title}</Dialog.Title>
                    {children}
                </Dialog.Content>
            </Dialog.Portal>
        </Dialog.Root>
    );
}
