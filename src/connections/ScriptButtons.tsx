import type { ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";

interface Props {
    /** Nothing can be done with an empty one. */
    isEmpty: boolean;
    /** What the script would run on, by the name that the user knows. */
    target: string;
    onlyReads: boolean | undefined;
    open: () => void;
    run: () => void;
}

/** What can be done with a script that makes one side of a comparison like the other. */
export const ScriptButtons = ({ isEmpty, target, onlyReads, open, run }: Props): ReactNode => (
    <>
        <button
            type="button"
            className="plain-button"
            aria-label="Open in a tab"
            data-hint="Open the script in a tab to edit or save it"
            disabled={isEmpty}
            onClick={open}
        >
            <Icon name="script" />
            <span data-rare>Open in a tab</span>
        </button>
        <button
            type="button"
            className="push-button"
            disabled={isEmpty || onlyReads === true}
            data-hint={onlyReads ? "This connection is read-only" : undefined}
            onClick={run}
        >
            Run on {target}…
        </button>
    </>
);
