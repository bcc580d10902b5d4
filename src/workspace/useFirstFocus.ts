import { useEffect, useRef, type RefObject } from "react";
import { focusContent, mayTakeKeys } from "./focus.ts";

/** Is for an element that has come because the user asked for it: it takes the keys, unless the user works elsewhere by now. */
export function useFirstFocus<Own extends HTMLElement>(): RefObject<Own | null> {
    const own = useRef<Own>(null);
    useEffect(() => {
        const timer = setTimeout(() => {
            if (own.current?.checkVisibility() && mayTakeKeys(own.current)) {
                focusContent();
            }
        }, 50);
        return () => clearTimeout(timer);
    }, []);
    return own;
}
