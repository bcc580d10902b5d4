import { Dialog } from "radix-ui";
import { useRef, useState, type ReactNode } from "react";
import { tell } from "../../pieces/toasts.tsx";
import { closeWhenDone, useStorageDialog } from "./storageDialogs.ts";

interface Refusal {
    message: string;
    category?: string;
}

interface ChangeFormProps {
    /** The values of the fields. */
    draft: unknown;
    /** Saves the draft. If it is rejected, the form shows the error. */
    save: () => Promise<void>;
    /** Called after saving. `isLeft` is true if the user had already closed the dialog. */
    saved: (isLeft: boolean) => void;
    /** Reads the current state and applies the user's changes to it. */
    takePresent: () => Promise<void>;
    /** Whether there are valid changes to save. */
    maySave: boolean;
    button?: string;
    children: ReactNode;
}

/** The form of a dialog for data that others may change at the same time. */
export function ChangeForm({ draft, save, saved, takePresent, maySave, button = "Save", children }: ChangeFormProps): ReactNode {
    const [refusal, setRefusal] = useState<Refusal>();
    const [isBusy, setBusy] = useState(false);
    const latest = useRef(draft);
    latest.current = draft;

    async function run(work: () => Promise<void>): Promise<void> {
        const { open } = useStorageDialog.getState();
        setBusy(true);
        setRefusal(undefined);
        try {
            await work();
        } catch (error) {
            if (useStorageDialog.getState().open === open) {
                setRefusal(error as Refusal);
            } else {
                tell((error as Error).message, { failed: true });
            }
        }
        setBusy(false);
    }

    async function saveDraft(): Promise<void> {
        const close = closeWhenDone();
        await save();
        if (latest.current === draft) {
            saved(close());
        } else {
            // The user has continued typing during the save.
            saved(false);
            await takePresent();
        }
    }

    return (
        <form
            onSubmit={(event) => {
                event.preventDefault();
                void run(saveDraft);
            }}
        >
            {children}
            {refusal && (
                <p className="warning failed" role="alert">
                    {refusal.message}
                    {refusal.category === "conflict" && (
                        <button type="button" className="plain-button" onClick={() => void run(takePresent)}>
                            Refresh
                        </button>
                    )}
                </p>
            )}
            <footer>
                <Dialog.Close type="button" className="plain-button">
                    Leave it as it is
                </Dialog.Close>
                <button type="submit" className="push-button" disabled={!maySave || isBusy}>
                    {button}
                </button>
            </footer>
        </form>
    );
}
