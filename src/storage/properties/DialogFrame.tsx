/*
 * Provides the common frame of the storage dialogs, and a wrapper that loads data before the
 * content of a dialog is rendered. Whether a dialog is open isn't decided here: the frame is open
 * while it is mounted, and passes requests to close on to the shared dialog state.
 */
import { Dialog } from "radix-ui";
import { useEffect, useState, type ReactNode } from "react";
import { Ring } from "../../pieces/Signs.tsx";
import { useClearStuckBodyPointerEventsOnUnmount } from "../../pieces/useClearStuckBodyPointerEventsOnUnmount.ts";
import { useReturningFocus } from "../../pieces/useReturningFocus.ts";
import { closeStorageDialog } from "./storageDialogs.ts";
import "./storageProperties.css";

export function DialogFrame({ title, className = "", children }: { title: string; className?: string; children: ReactNode }): ReactNode {
    useClearStuckBodyPointerEventsOnUnmount();
    const returnFocus = useReturningFocus();
    // `open` is constant, so Radix can't close the dialog by itself. Pressing Escape, for example,
    // only calls `closeStorageDialog`, and the dialog disappears once it is no longer rendered.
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

/** Waits for data that a dialog needs before it can be shown. `read` is called once. */
export function ReadFirst<Found>({
    what,
    read,
    children,
}: {
    what: string;
    read: () => Promise<Found>;
    children: (found: Found) => ReactNode;
}): ReactNode {
    // The data is wrapped in an object, so that even undefined or null counts as an answer and
    // ends the waiting.
    const [answer, setAnswer] = useState<{ found: Found } | { failure: string }>();
    // A different `read` in a later render is ignored. To load something else, the component must
    // be mounted again, for example with another `key`.
    useEffect(() => {
        read().then(
            (found) => setAnswer({ found }),
            (error: Error) => setAnswer({ failure: error.message }),
        );
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- a dialog is about one thing
    }, []);
    if (!answer) {
        return (
            <p className="dialog-waiting">
                <Ring /> {what}
            </p>
        );
    }
    return "found" in answer ? (
        children(answer.found)
    ) : (
        <>
            <p>{answer.failure}</p>
            <footer>
                <Dialog.Close className="plain-button">Stay</Dialog.Close>
            </footer>
        </>
    );
}
