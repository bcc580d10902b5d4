/*
 * Waits for the connection to the back end to be lost, rescues unsaved changes and then reports
 * the outcome in a modal dialog. The rescue is started by the module and not by a component, and
 * its result reaches the dialog through a single promise. Until that promise is fulfilled, nothing
 * is shown.
 */
import { use, Suspense, useEffect, useRef, type ReactNode } from "react";
import { backend } from "../backend/index.ts";
import { rescueUnsaved } from "../stores/workspaceStore.ts";

/**
 * If `failure` is set, `rescued` is 0 only as a filler.
 */
type End = { why: "openedElsewhere" | "ended"; rescued: number; failure?: string };

/**
 * Created once for the page, since `use` needs the same promise on each render. One made inside
 * the component would suspend it again and again.
 */
const end = backend.lost.then(async (why): Promise<End> => {
    try {
        return { why, rescued: await rescueUnsaved() };
    } catch (error) {
        // Turned into a value, because a rejected promise would make `use` throw, and the user
        // would see no dialog about the loss.
        return { why, rescued: 0, failure: (error as Error).message };
    }
});

function Notice(): ReactNode {
    const { why, rescued, failure } = use(end);
    const dialog = useRef<HTMLDialogElement>(null);
    // Modal, since anything typed behind it could no longer be saved.
    useEffect(() => dialog.current!.showModal(), []);
    // Checked before the reason, as unsaved text matters more. This dialog can be closed, so that
    // the user can reach the scripts and copy them.
    if (failure !== undefined) {
        return (
            <dialog className="dialog" ref={dialog}>
                <h2>Pelquin has stopped, and your latest changes are not saved.</h2>
                <p>They couldn't be saved in this window's storage either: {failure}. Copy what you need before you close the window.</p>
                <footer>
                    <button type="button" className="push-button" onClick={() => dialog.current!.close()}>
                        Show the scripts
                    </button>
                </footer>
            </dialog>
        );
    }
    // Preventing the cancel event keeps Escape from closing the dialog. A window replaced by
    // another can take over again by reloading, while an ended program has to be started first.
    return (
        <dialog className="dialog" ref={dialog} onCancel={(event) => event.preventDefault()}>
            {why === "ended" ? (
                <>
                    <h2>Pelquin has stopped.</h2>
                    <p>
                        {rescued === 0
                            ? "What you typed is saved. Start Pelquin again to continue."
                            : `The latest changes of ${rescued === 1 ? "a script" : `${rescued} scripts`} are saved in this window's storage. Start Pelquin again to get them back in their own tabs.`}
                    </p>
                </>
            ) : (
                <>
                    <h2>Pelquin is open in another window.</h2>
                    <footer>
                        <button type="button" className="push-button" onClick={() => location.reload()}>
                            Use it here
                        </button>
                    </footer>
                </>
            )}
        </dialog>
    );
}

export function LostConnection(): ReactNode {
    return (
        <Suspense fallback={null}>
            <Notice />
        </Suspense>
    );
}
