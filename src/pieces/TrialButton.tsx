/*
 * Shows one of two buttons depending on `isTrying`, and keeps no state itself, so the caller must
 * update that flag after `start` and `stop`.
 */
import type { ReactNode } from "react";

interface Props {
    isTrying: boolean;
    /**
     * Only starting depends on this.
     */
    isComplete: boolean;
    start: () => void;
    stop: () => void;
}

/** Tests the settings in a form, or stops the test. */
export const TrialButton = ({ isTrying, isComplete, start, stop }: Props): ReactNode =>
    isTrying ? (
        <button type="button" className="plain-button" onClick={stop}>
            Cancel the test
        </button>
    ) : (
        <button type="button" className="plain-button" disabled={!isComplete} onClick={start}>
            Test
        </button>
    );
