/*
 * Lets the user type a search text and step through its matches in the grid. The text is kept in
 * the model, so it outlasts the bar, while the bar itself only remembers whether the last search
 * failed. Keys and buttons share one function, which starts the search and then decides whether
 * its result still applies.
 */
import { useEffect, useRef, useState, type ReactNode } from "react";
import { IconButton } from "../pieces/buttons.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { findNext } from "./finding.ts";
import type { GridModel } from "./gridModel.ts";

export function FindBar({ model, close }: { model: GridModel; close: () => void }): ReactNode {
    const field = useRef<HTMLInputElement>(null);
    const [isMissing, setMissing] = useState(false);
    // Selects a text left from an earlier search when the bar opens, so that typing replaces it.
    useEffect(() => field.current!.select(), []);
    const go = async (backwards: boolean): Promise<void> => {
        const { search } = model;
        const isFound = await findNext(model, backwards);
        // The user may type while the search is running, so a failure only counts if the text is
        // still the one searched for. An empty text or a problem reported by the model doesn't
        // mean that nothing was found.
        setMissing(!isFound && search !== "" && model.problem === undefined && model.search === search);
    };
    return (
        <search className="grid-find">
            <input
                ref={field}
                className="field"
                aria-label="Find in the result"
                placeholder="Find in the result"
                value={model.search}
                aria-invalid={isMissing}
                onChange={({ target }) => {
                    model.search = target.value;
                    setMissing(false);
                    model.changed(0, 0);
                }}
                onKeyDown={(event) => {
                    if (event.key === "Enter" || event.key === "F3") {
                        event.preventDefault();
                        // Keeps handlers further up from acting on the same key.
                        event.stopPropagation();
                        void go(event.shiftKey);
                    } else if (event.key === "Escape") {
                        close();
                    }
                }}
            />
            <span role="status">{isMissing && (model.isComplete ? "Not found" : `Not in the first ${counted(model.savedRowCount)}`)}</span>
            <IconButton icon="back" label="Previous (Shift+Enter)" onClick={() => void go(true)} />
            <IconButton icon="forward" label="Next (Enter)" onClick={() => void go(false)} />
            <IconButton icon="close" label="Close (Escape)" onClick={close} />
        </search>
    );
}
