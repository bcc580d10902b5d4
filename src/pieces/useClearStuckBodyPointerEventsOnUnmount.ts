import { useEffect } from "react";

/**
 * A dialog or menu keeps the pointer from everything behind it by a style of the page's body. One that is taken down while
 * it is open leaves that style behind, and no click would arrive anywhere any more.
 */
export function useClearStuckBodyPointerEventsOnUnmount(): void {
    useEffect(
        () => () => {
            // Another one may just have opened.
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
