/*
 * Shows the file dialog while a question is open and loads its code when first needed; a question
 * with another title starts with fresh state.
 */
import { lazy, Suspense, type ReactNode } from "react";
import { useFileQuestion } from "./chooseFile.ts";

const FileDialog = lazy(() => import("./FileDialog.tsx"));

/** Rendered once in the window. */
export function FileQuestion(): ReactNode {
    const asked = useFileQuestion((state) => state.asked);
    return (
        asked && (
            <Suspense>
                <FileDialog key={asked.title} {...asked} />
            </Suspense>
        )
    );
}
