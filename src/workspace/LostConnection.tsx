import { use, Suspense, useEffect, useRef, type ReactNode } from "react";
import { backend } from "../backend/index.ts";

function Notice(): ReactNode {
    const lost = use(backend.lost);
    const dialog = useRef<HTMLDialogElement>(null);
    // Modal: what would be typed behind it could no longer be saved.
    useEffect(() => dialog.current!.showModal(), []);
    return (
        <dialog className="lost" ref={dialog} onCancel={(event) => event.preventDefault()}>
            {lost === "ended" ? (
                <p>Pelquin has ended. What you typed is saved; start it again to go on.</p>
            ) : (
                <>
                    <p>Pelquin is open in another window.</p>
                    <button type="button" className="push-button" onClick={() => location.reload()}>
                        Use it here
                    </button>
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
