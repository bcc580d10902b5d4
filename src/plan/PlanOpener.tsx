import { useRef, type ReactNode } from "react";
import { sniffReportEncoding } from "../deadlock/reportInput.ts";
import { Icon } from "../pieces/Icon.tsx";
import { useGivenFiles } from "../tabs/deadlock/useGivenFiles.ts";
import { longestPlan } from "./plan.ts";
import { setPlans } from "./planStore.ts";
import type { PlanState } from "./planTab.tsx";
import { tell } from "../pieces/toasts.tsx";

async function openFile(id: string, state: PlanState, file: File): Promise<void> {
    // A character takes four bytes at most.
    if (file.size > 4 * longestPlan) {
        tell(`${file.name} has ${file.size.toLocaleString("en")} bytes. A plan may have ${longestPlan.toLocaleString("en")} characters.`, {
            failed: true,
        });
        return;
    }
    const bytes = new Uint8Array(await file.arrayBuffer());
    const { encoding, offset } = sniffReportEncoding(bytes);
    const raw = new TextDecoder(encoding === "utf-8-bom" ? "utf-8" : encoding).decode(bytes.subarray(offset));
    setPlans(id, { ...state, source: file.name, origin: "file", at: Date.now(), statement: undefined, operator: undefined }, [{ raw }]);
}

/** Takes a plan from a file, a drop or the clipboard. */
export function PlanOpener({ id, state, refusal }: { id: string; state: PlanState; refusal?: string }): ReactNode {
    const chooser = useRef<HTMLInputElement>(null);
    const open = (file: File): void =>
        void openFile(id, state, file).catch((error: Error) => tell(`${file.name} could not be read: ${error.message}`, { failed: true }));
    const isOver = useGivenFiles(open, "Pasted plan");
    return (
        <div className="plan-opener" data-over={isOver || undefined} data-region="content">
            {refusal !== undefined && (
                <p className="plan-problem failed" role="alert">
                    <Icon name="failed" />
                    {refusal}
                </p>
            )}
            <button type="button" className="push-button" data-focus onClick={() => chooser.current!.click()}>
                Open an execution plan…
            </button>
            <p className="muted">
                A .sqlplan file, or what EXPLAIN gives as JSON. You can also drop the file here, or paste the plan. Ctrl+L in a script shows
                the plan of its statement.
            </p>
            <input
                ref={chooser}
                type="file"
                hidden
                accept=".sqlplan,.xml,.json,.txt"
                onChange={({ target }) => {
                    const [file] = target.files!;
                    // Or the same file could not be chosen again.
                    target.value = "";
                    if (file) {
                        open(file);
                    }
                }}
            />
        </div>
    );
}
