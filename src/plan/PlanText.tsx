/*
 * Lays out a raw plan as XML, JSON or plain text and shows it in a text view, with the editor's
 * code loaded on demand. Each new `raw` aborts the previous effect's signal, which removes the old
 * view and silences its errors.
 */
import { useEffect, useRef, useState, type ReactNode } from "react";
import { layOut } from "../grid/viewer/layOut.ts";
import { rawText } from "./planCommands.ts";

/** The plan in the server's own format, with indentation if that helps. */
export function PlanText({ raw }: { raw: string }): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    const [problem, setProblem] = useState<string>();
    useEffect(() => {
        const gone = new AbortController();
        const show = async (): Promise<void> => {
            const { createTextView } = await import("../editor/textView.ts");
            const text = rawText(raw);
            const form = text.trimStart().startsWith("<") ? "xml" : /^\s*[[{]/.test(text) ? "json" : "text";
            const laidOut = form === "text" ? text : await layOut({ form, text }, gone.signal);
            // Loading and laying out can outlast the effect. A view created after the abort would
            // stay on the page, because its listener would be added too late to be called.
            if (!gone.signal.aborted) {
                const view = createTextView(host.current!, "Plan");
                gone.signal.addEventListener("abort", view.remove);
                view.show(laidOut, form);
            }
        };
        show().catch((error: Error) => gone.signal.aborted || setProblem(error.message));
        return () => gone.abort();
    }, [raw]);
    return (
        <>
            {problem !== undefined && <p className="plan-problem failed">{problem}</p>}
            <div className="plan-text" ref={host} />
        </>
    );
}
