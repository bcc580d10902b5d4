/*
 * Shows one text in a view built inside its element, and builds a new view whenever the text,
 * language or label changes.
 */
import { useLayoutEffect, useRef, type ReactNode } from "react";
import type { TextLanguage } from "./shownText.ts";
import { createTextView } from "./textView.ts";

interface Props {
    text: string;
    language: TextLanguage;
    /** For those who hear the window. */
    label: string;
}

export default function TextViewer({ text, language, label }: Props): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        const view = createTextView(host.current!, label);
        view.show(text, language);
        // React calls this without its object, so `remove` can't rely on `this`.
        return view.remove;
    }, [text, language, label]);
    return <div className="shown-text" ref={host} />;
}
