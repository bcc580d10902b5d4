import { useEffect, useMemo, useState, type ReactNode } from "react";
import { IconButton } from "../../pieces/buttons.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { looksLikePlan } from "../../plan/looksLikePlan.ts";
import { openPlanValue } from "../../plan/openPlanValue.ts";
import type { GridModel } from "../gridModel.ts";
import { useGrid } from "../useGrid.ts";
import { FormChoice, reasonOf, ShownValue, Waiting, type Value } from "./ShownValue.tsx";
import { formsOf, type ValueForm } from "./valueForms.ts";

/** Shorter waits aren't shown (ms). */
const patience = 200;

/** Counts as the servers do: a character beyond the first 65,536 counts as one, too. */
function charactersIn(text: string): number {
    let count = text.length;
    for (let at = 0; at < text.length; at++) {
        count -= (text.charCodeAt(at) & 0xfc00) === 0xdc00 ? 1 : 0;
    }
    return count;
}

function sizeOf(value: Value): string {
    const [count, unit] = typeof value === "string" ? [charactersIn(value), "character"] : [value.length, "byte"];
    return counted(count, unit);
}

/** Shows the complete value of the active cell in the form that suits it. */
export function ValueViewer({ model, close }: { model: GridModel; close: () => void }): ReactNode {
    useGrid(model);
    const { row, column: place } = model.selection.active;
    const column = model.columns.order[place]!;
    /** Changes when the active cell or its value changes. */
    const shown = model.value(row, column);
    /** Values of other rows may have the same beginning. */
    const { edition } = model;
    const [read, setRead] = useState<{ row: number; column: number; value?: Value | null; problem?: string }>();
    const [wanted, setWanted] = useState<ValueForm>();

    useEffect(() => {
        let isOver = false;
        const tell = (now: typeof read): void => {
            if (!isOver) {
                clearTimeout(timer);
                setRead(now);
            }
        };
        // The previous value stays for a moment, to avoid flicker while the user moves from cell to cell.
        const timer = setTimeout(tell, patience, undefined);
        if (row < model.rowCount) {
            model.wholeValue(row, column).then(
                (value) => tell({ row, column, value: value as Value | null }),
                (error: unknown) => tell({ row, column, problem: reasonOf(error) }),
            );
        }
        return () => {
            isOver = true;
            clearTimeout(timer);
        };
    }, [model, edition, row, column, shown]);

    const { value, problem } = read ?? {};
    const { name, type, kind } = model.source.columns[read?.column ?? column]!;
    const forms = useMemo(() => (value ? formsOf(value, kind) : []), [value, kind]);
    const form = forms.find((form) => form === wanted) ?? forms[0];
    return (
        <section
            className="value-viewer"
            aria-label={`Value of ${name}`}
            data-region="panel"
            // The text first uses Escape for itself, for example to close its search.
            onKeyDown={({ key, altKey }) => (key === "Escape" || (altKey && key === "Enter")) && close()}
        >
            <header className="panel-head">
                <h2>{name}</h2>
                <small>
                    {[type, `row ${((read?.row ?? row) + 1).toLocaleString("en")}`, value && sizeOf(value)].filter(Boolean).join(", ")}
                </small>
                <span className="push" />
                {looksLikePlan(value) && (
                    <IconButton icon="plan" label="Show as an execution plan" onClick={() => void openPlanValue(async () => value)} />
                )}
                <FormChoice forms={forms} form={form} choose={setWanted} />
                <IconButton icon="close" label="Close (Alt+Enter)" onClick={close} />
            </header>
            {read === undefined && <Waiting>Reading the value</Waiting>}
            {problem !== undefined && <p className="value-note failed">{problem}</p>}
            {value === null && <p className="value-note null">NULL</p>}
            {value === "" && <p className="value-note muted">An empty text</p>}
            {value && form && <ShownValue value={value} form={form} />}
        </section>
    );
}
