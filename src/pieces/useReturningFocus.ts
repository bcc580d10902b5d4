import { useRef } from "react";
import { focusContent } from "../workspace/focus.ts";

/** For what closes a dialog or menu: the focus goes back to where it was before, or to the work if nothing had it or that is gone. */
export function useReturningFocus(): (event: Event) => void {
    const before = useRef(document.activeElement);
    return (event) => {
        event.preventDefault();
        const holder = before.current as HTMLElement | null;
        if (holder && holder !== document.body && holder.isConnected && holder.checkVisibility()) {
            holder.focus();
        } else {
            focusContent();
        }
    };
}
