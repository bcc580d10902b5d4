import type { ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";

interface Props {
    /** An empty script can't be opened or run. */
    isEmpty: boolean;
    /** The name of the database on which the script would run. */
    target: string;
    onlyReads: boolean | undefined;
    open: () => void;
    run: () => void;
}

/** Buttons for the script that makes one side of a comparison equal to the other. */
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
