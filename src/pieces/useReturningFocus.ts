import { useRef } from "react";

/** For what closes a dialog or menu: the focus goes back to where it was before. */
export function useReturningFocus(): (event: Event) => void {
    const before = useRef(document.activeElement);
    return (event) => {
        event.preventDefault();
        (before.current as HTMLElement | null)?.focus();
    };
}
