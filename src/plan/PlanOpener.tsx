/*
 * Asks for a plan when a tab has none to show, and tells why the last one was refused, if it was.
 */
import type { ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";
import { shownKeys } from "../workspace/keys.ts";
import { choosePlanFile } from "./openPlanFile.ts";
import type { PlanState } from "./planTab.tsx";

/** Shown while there is no plan yet, or if it can't be read. */
export function PlanOpener({ id, state, refusal }: { id: string; state: PlanState; refusal?: string }): ReactNode {
    // The refusal is an alert, so screen readers announce it when it appears. `data-focus` marks
    // the button as the element that the plan page focuses once its content is there.
    return (
        <div className="plan-opener" data-region="content">
            {refusal !== undefined && (
                <p className="plan-problem failed" role="alert">
                    <Icon name="failed" />
                    {refusal}
                </p>
            )}
            <button type="button" className="push-button" data-focus onClick={() => void choosePlanFile(id, state)}>
                Open an execution plan…
            </button>
            <p className="muted">
                A .sqlplan file, or the JSON output of EXPLAIN. You can also drop the file here, or paste the plan. In a script,{" "}
                {shownKeys("Ctrl+L")} shows the plan of its statement.
            </p>
        </div>
    );
}
