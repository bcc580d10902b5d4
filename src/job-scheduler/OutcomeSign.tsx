/*
 * Shows the outcome code of a run or a step. Failed, succeeded and running each get a sign of
 * their own; any other code becomes muted text, looked up in a small table.
 */
import type { ReactNode } from "react";
import { OUTCOME } from "../../backend/job-scheduler/mssql/constants.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";

/**
 * Codes that need a word but no icon. The type is partial, so a code without an entry yields
 * undefined and is shown as "Unknown".
 */
const others: Partial<Record<number, string>> = { [OUTCOME.retried]: "Retried", [OUTCOME.cancelled]: "Cancelled" };

/** The result of a run or a step. */
export function OutcomeSign({ outcome }: { outcome: number }): ReactNode {
    switch (outcome) {
        case OUTCOME.failed:
            return (
                <span className="outcome failed">
                    <Icon name="failed" />
                    Failed
                </span>
            );
        case OUTCOME.succeeded:
            return (
                <span className="outcome">
                    <Icon name="done" />
                    Done
                </span>
            );
        case OUTCOME.running:
            return (
                <span className="outcome">
                    <Ring />
                    Running
                </span>
            );
        default:
            return <span className="muted">{others[outcome] ?? "Unknown"}</span>;
    }
}
