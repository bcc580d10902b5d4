import { useRef } from "react";
import { focusContent } from "../workspace/focus.ts";

/** For closing a dialog or menu. Returns the focus to where it was, or to the tab's content if nothing had it or that element is gone. */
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
