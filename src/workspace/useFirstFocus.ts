import { useEffect, useRef, type RefObject } from "react";
import { focusContent } from "./focus.ts";

/** Is for an element that has come because the user asked for it: it takes the keys, unless he types elsewhere or looks at another tab by now. */
export function useFirstFocus<Own extends HTMLElement>(): RefObject<Own | null> {
    const own = useRef<Own>(null);
    useEffect(() => {
        const timer = setTimeout(() => {
            const isTyping = document.activeElement instanceof HTMLInputElement || document.activeElement instanceof HTMLTextAreaElement;
            if (own.current?.checkVisibility() && !isTyping) {
                focusContent();
            }
        }, 50);
        return () => clearTimeout(timer);
    }, []);
    return own;
}
