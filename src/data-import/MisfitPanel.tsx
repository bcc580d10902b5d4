/*
 * Sums up the check of the file in a heading, lets the user decide what a bad row does to the
 * import, and starts it. The counts and the listed rows come from the draft, the choice is written
 * to the tab's state as `stopsAtBadRow`, and whyNotNow decides from the id and that state whether
 * the button is enabled. The panel needs a draft whose `seen` is set, which the page ensures by
 * rendering it only after that.
 */
import type { ReactNode } from "react";
import { counted } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { hintOf } from "../workspace/commands.ts";
import type { ImportDraft } from "./importDrafts.ts";
import { startImport, whyNotNow } from "./importRuns.ts";
import type { ImportState } from "./importState.ts";
import { CopyRows, RowList } from "./RowList.tsx";
import { keepFree } from "../pieces/toasts.tsx";

/** The rows that don't fit, what happens to them, and the button that starts the import. */
export function MisfitPanel({ id, state, setState, draft }: TabProps<ImportState> & { draft: ImportDraft }): ReactNode {
    // `checked` can hold results before `isChecked` is true. Misfits found so far are therefore
    // shown early, but "Every row fits" has to wait for the end of the check.
    const { seen, checked, isChecked } = draft;
    // Zero means either that nothing has been found yet or that everything fits; the heading tells
    // the two apart with `isChecked`. With 3 misfits the heading says "don't fit", with 1 "doesn't
    // fit", and the copy button and the list appear in both cases.
    const misfits = checked?.misfits ?? 0;
    const { kind } = seen!.form;
    // One value does two jobs: while there is a reason, the button is disabled and shows the
    // reason as its hint; without one, the hint is that of the startImport command.
    const whyNot = whyNotNow(id, state);
    return (
        <section ref={keepFree} className="panel import-misfits" data-region="panel" aria-label="Problems">
            <div className="panel-head">
                <h2>
                    {misfits > 0
                        ? `${counted(misfits)} ${misfits === 1 ? "doesn't" : "don't"} fit`
                        : isChecked
                          ? "Every row fits"
                          : "Rows that don't fit"}
                </h2>
                <small>
                    {isChecked || misfits > 0
                        ? `of ${seen!.rows.toLocaleString("en")}`
                        : draft.columns.some(({ column }) => column) && "The file is still being checked"}
                </small>
                {misfits > 0 && <CopyRows rows={checked!.listed} kind={kind} />}
                <span className="push" />
                <div className="segments" role="radiogroup" aria-label="Rows that don't fit">
                    <label data-hint="Rows that the server refuses are left out as well, and listed. Of several rows with the same key, the first one stays">
                        <input
                            type="radio"
                            name={`misfits ${id}`}
                            checked={!state.stopsAtBadRow}
                            onChange={() => setState({ ...state, stopsAtBadRow: false })}
                        />
                        Leave them out
                    </label>
                    <label data-hint="If a row doesn't fit, nothing is imported">
                        <input
                            type="radio"
                            name={`misfits ${id}`}
                            checked={state.stopsAtBadRow}
                            onChange={() => setState({ ...state, stopsAtBadRow: true })}
                        />
                        Stop at the first
                    </label>
                </div>
                <button
                    type="button"
                    className="push-button"
                    disabled={whyNot !== undefined}
                    data-hint={whyNot ?? hintOf("startImport")}
                    onClick={() => void startImport(id, state)}
                >
                    {isChecked ? `Import ${counted(checked!.fitting)}` : "Import the rows that fit"}
                </button>
            </div>
            {misfits > 0 && <RowList rows={checked!.listed} kind={kind} />}
        </section>
    );
}
