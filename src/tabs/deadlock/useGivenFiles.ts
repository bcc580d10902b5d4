/*
 * Listens on the whole window for dropped and pasted files while a component is mounted, and hands
 * each to the caller. All listeners share one abort signal, and the drag events also maintain the
 * flag that the hook returns.
 */
import { useEffect, useEffectEvent, useState } from "react";

const isField = (target: EventTarget | null): boolean => target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;

/**
 * Calls `take` with a file that is dropped anywhere in the window or pasted, while the component is shown. Pasted text becomes a file.
 * Returns whether a file is being dragged over the window.
 */
export function useGivenFiles(take: (file: File) => void, pastedName = "Pasted report"): boolean {
    const [isOver, setIsOver] = useState(false);
    // Gives the listeners the callback of the latest render without registering them again when it
    // changes.
    const takeLatest = useEffectEvent(take);

    useEffect(() => {
        const listening = new AbortController();
        const { signal } = listening;
        const hasFile = ({ dataTransfer }: DragEvent): boolean => dataTransfer?.types.includes("Files") ?? false;

        addEventListener(
            "dragover",
            (event) => {
                if (hasFile(event)) {
                    // Without this, the browser does not accept a drop here.
                    event.preventDefault();
                    event.dataTransfer!.dropEffect = "copy";
                    setIsOver(true);
                }
            },
            { signal },
        );
        // The event also bubbles up when the pointer moves between elements. Only a null
        // `relatedTarget` means that it has left the window.
        addEventListener("dragleave", ({ relatedTarget }) => relatedTarget === null && setIsOver(false), { signal });
        addEventListener(
            "drop",
            (event) => {
                setIsOver(false);
                const file = event.dataTransfer?.files[0];
                if (file) {
                    event.preventDefault();
                    takeLatest(file);
                }
            },
            { signal },
        );
        addEventListener(
            "paste",
            ({ clipboardData, target }) => {
                const text = clipboardData?.getData("text/plain") ?? "";
                // A pasted file takes precedence over text, and empty text gives no file.
                const file = clipboardData?.files[0] ?? (text === "" ? undefined : new File([text], pastedName));
                // Text pasted into a field belongs to that field.
                if (file && !isField(target)) {
                    takeLatest(file);
                }
            },
            { signal },
        );
        return () => listening.abort();
    }, [pastedName]);
    return isOver;
}
