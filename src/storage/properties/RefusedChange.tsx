import type { ReactNode } from "react";

export interface Refusal {
    message: string;
    category?: string;
}

/** Why a dialog's change wasn't saved. What somebody else has changed meanwhile can be taken over. */
export const RefusedChange = ({ refusal, takePresent }: { refusal: Refusal; takePresent: () => Promise<void> }): ReactNode => (
    <p className="warning failed" role="alert">
        {refusal.message}
        {refusal.category === "conflict" && (
            <button type="button" className="plain-button" onClick={() => void takePresent()}>
                Refresh
            </button>
        )}
    </p>
);
