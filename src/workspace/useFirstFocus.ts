import { useEffect, useRef, type RefObject } from "react";
import { focusContent, mayTakeKeys } from "./focus.ts";

/** For an element that appears because the user asked for it. Gives it the focus, unless the user is already working elsewhere. */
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
