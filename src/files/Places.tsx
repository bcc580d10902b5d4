/*
 * Lists the places that the back end names, as buttons that open them in the dialog. They are
 * requested once, when the list appears; until they arrive, or if that fails, it is empty.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { Place } from "../../backend/files/requests.ts";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { nameOfPath } from "./paths.ts";
import { fileRequests } from "./fileRequests.ts";

/**
 * The type demands an icon for each kind, so a new kind doesn't compile without one.
 */
const icons: Record<Place["kind"], IconName> = { home: "home", recent: "folder", drive: "drive" };

/** Places where a search for a file can start. */
export function Places({ go }: { go: (path: string) => void }): ReactNode {
    const [places, setPlaces] = useState<Place[]>([]);
    useEffect(() => {
        // The folder itself shows why nothing can be read.
        fileRequests.places().then(setPlaces, () => {});
    }, []);
    // The key includes the kind, so that one path listed under two kinds gives two different keys.
    return (
        <nav className="file-places" aria-label="Places">
            {places.map(({ kind, path }) => (
                <button key={`${kind} ${path}`} type="button" data-hint={path} onClick={() => go(path)}>
                    <Icon name={icons[kind]} />
                    <span>{kind === "home" ? "Home" : nameOfPath(path)}</span>
                </button>
            ))}
        </nav>
    );
}
