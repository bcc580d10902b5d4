import type { ReactNode } from "react";
import { Guard } from "../pieces/Guard.tsx";
import { sideParts } from "./index.ts";

/** Everything that can be opened, in one place. */
export function Side(): ReactNode {
    return (
        <nav className="side" data-region="side" aria-label="Connections and storage">
            {sideParts.map((Part, at) => (
                <Guard key={at} instead={({ message }) => <p className="side-hint">This part could not be shown: {message}</p>}>
                    <Part />
                </Guard>
            ))}
        </nav>
    );
}
