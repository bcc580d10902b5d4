import { Dialog } from "radix-ui";
import { useRef, useState, type ReactNode } from "react";
import { tell } from "../../pieces/toasts.tsx";
import { closeWhenDone, useStorageDialog } from "./storageDialogs.ts";

interface Refusal {
    message: string;
    category?: string;
}

interface ChangeFormProps {
    /** What the fields hold. */
    draft: unknown;
    /** Writes the draft. Rejects with a refusal, which the form shows. */
    save: () => Promise<void>;
    /** Called when it is written, and whether the user had left the dialog by then. */
    saved: (isLeft: boolean) => void;
    /** Reads what there is now, and puts the user's own changes upon it. */
    takePresent: () => Promise<void>;
    /** Whether there is anything to save that can be saved. */
    maySave: boolean;
    button?: string;
    children: ReactNode;
}

/** The form of a dialog that changes what others may have changed meanwhile. */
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
            // More has been typed while this was saved.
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
