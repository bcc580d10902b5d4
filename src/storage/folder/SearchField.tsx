/*
 * Keeps the typed text to itself and passes it to `searchFolder` after a pause, or at once on
 * Enter and Escape. The timer also runs when the field appears and isn't stopped by Enter, so
 * `searchFolder` has to accept a text it already got.
 */
import { useEffect, useRef, useState, type ReactNode } from "react";
import { Icon } from "../../pieces/Icon.tsx";
import { searchFieldOf } from "./folderCommands.ts";
import { shownIn, type FolderState } from "./folderState.ts";
import { searchFolder } from "./openFolder.ts";

/** A search is expensive for the service, so it only starts after a pause in typing (ms). */
const pause = 500;

/** Each folder has its own search field. */
export function SearchField({ id, state }: { id: string; state: FolderState }): ReactNode {
    const { search = "" } = shownIn(state);
    // The folder's search is just the initial value; later changes to it don't reach the field.
    const [typed, setTyped] = useState(search);
    // Lets the timer use the state at the time it fires. As a dependency of the effect, each new
    // state would restart the pause.
    const latest = useRef(state);
    latest.current = state;
    useEffect(() => {
        const timer = setTimeout(() => searchFolder(id, latest.current, typed), pause);
        return () => clearTimeout(timer);
    }, [id, typed]);
    return (
        <label className="search folder-search">
            <Icon name="search" />
            <input
                id={searchFieldOf(id)}
                type="search"
                placeholder="Any part of a name"
                aria-label="Find below this folder"
                value={typed}
                onChange={({ currentTarget }) => setTyped(currentTarget.value)}
                onKeyDown={(event) => {
                    if (event.key === "Enter") {
                        searchFolder(id, state, typed);
                    } else if (event.key === "Escape" && typed !== "") {
                        // In an empty field, Escape keeps its other effects.
                        event.preventDefault();
                        setTyped("");
                        searchFolder(id, state, "");
                    }
                }}
            />
        </label>
    );
}
