/*
 * Asks for the name of a new folder in place of the button and leaves the making to `make`, whose
 * result decides whether the form closes.
 */
import { useState, type ReactNode } from "react";

/** A button that turns into a field for the name. */
export function NewFolder({ make }: { make: (name: string) => Promise<boolean> }): ReactNode {
    const [isNaming, setNaming] = useState(false);
    if (!isNaming) {
        return (
            <button type="button" className="quiet-button" onClick={() => setNaming(true)}>
                New folder
            </button>
        );
    }
    return (
        <form
            className="new-folder"
            onSubmit={async (event) => {
                // Otherwise the browser would submit the form itself and reload the page.
                event.preventDefault();
                // The form has to be read before the wait, as `currentTarget` is gone afterwards.
                const isMade = await make(String(new FormData(event.currentTarget).get("name")).trim());
                // After a failure the form stays, with the typed name still in it to correct.
                setNaming(!isMade);
            }}
        >
            <input
                className="field"
                name="name"
                aria-label="Name of the new folder"
                placeholder="Name of the new folder"
                autoFocus
                required
                onKeyDown={({ key }) => key === "Escape" && setNaming(false)}
            />
            <button type="submit" className="plain-button">
                Create it
            </button>
        </form>
    );
}
