import { useEffect } from "react";

/**
 * While a dialog or menu is open, a style on the page's body blocks the pointer everywhere else. If the component is unmounted while it is
 * open, the style stays, and no click would work any more.
 */
export function useClearStuckBodyPointerEventsOnUnmount(): void {
    useEffect(
        () => () => {
            // Another dialog or menu may just have opened.
            if (
                !document.querySelector(
                    '[role="dialog"][data-state="open"], [role="alertdialog"][data-state="open"], [role="menu"][data-state="open"]',
                )
            ) {
                document.body.style.removeProperty("pointer-events");
            }
        },
        [],
    );
}
