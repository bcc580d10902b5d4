/*
 * Shows what saving a table design would do: the planned statements, what they lose, break or
 * cost, and what is still lacking. The panel reads everything from the design it is given and
 * changes it only through `undoEntry` and the commands behind its buttons. `entryOf` links a
 * statement back to the row it came from, so warnings and statements can offer to undo just that
 * part. When the server has refused a statement, the message is attached to it in the list, or
 * shown separately if the plan no longer contains it.
 */
import type { ReactNode } from "react";
import type { DesignStep } from "../../backend/table-designer/designTypes.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { CommandButton, IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { keepFree } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { SqlText } from "../tables/SqlText.tsx";
import { changeCount, changeOf, listNames, type Draft } from "./designDraft.ts";
import type { Design, Refusal } from "./designStore.ts";
import { undoEntry } from "./editing.ts";
import { writtenSql } from "./saveDesign.tsx";
import { missing, type Entry } from "./sections.ts";

/**
 * Serves both as the spoken label of the sign and as `data-change` on the list item.
 */
const kinds = { add: "new", change: "changed", drop: "deleted" } as const;
const signs = { add: "+", change: "~", drop: "−" } as const;

/** A foreign key without a name is called after its target. */
const called = ({ now }: Entry["row"]): string => now.name || ("targetTable" in now ? now.targetTable : "");

/** Returns the part of the design that a statement changes, if that change can be undone separately. */
function entryOf(draft: Draft, { about, does, loses }: DesignStep): Entry | undefined {
    // A statement about the table itself, under its new or old name, belongs to no single row, so
    // no separate undo is offered.
    if (about === draft.name || about === draft.before?.name) {
        return undefined;
    }
    // Rows without a change are left out, since there would be nothing to undo. The order of
    // `listNames` is kept, and the last step below relies on it.
    const entries = listNames
        .flatMap((list) => draft[list].map((row): Entry => ({ list, row })))
        .filter(({ list, row }) => changeOf(draft, list, row) !== undefined);
    // Say column a was renamed to b and a new column a was added. For "a", `old` holds the renamed
    // column and `now` only the new one. For "b", `old` is empty, so the renamed column is found
    // through `now`.
    const old = entries.filter(({ row }) => row.before?.name === about);
    // Another part may have taken the old name.
    const now = entries.filter(({ row }) => called(row) === about && (!row.before || old.length === 0));
    // An added part is sought under its present name first, a changed or dropped one under its
    // former name. In the example above, adding "a" finds the new column and changing "a" finds
    // the renamed one. If several rows remain, the first is taken only for a statement that loses
    // data. Otherwise the result is undefined, as undoing the wrong part would be worse than
    // offering nothing.
    const [first, ...others] = (does === "add" ? [now, old] : [old, now]).find((found) => found.length > 0) ?? [];
    // A column may have the same name as an index or a foreign key. Only columns, which come first, lose data.
    return others.length === 0 || loses !== undefined ? first : undefined;
}

function whatStays({ done, isUnknown }: Refusal): string {
    // Counts the statements that had run before the refused one and still apply. It ends with a
    // space so that another sentence can follow.
    const before = done === 0 ? "" : `${counted(done, "earlier statement")} ${done === 1 ? "remains" : "remain"} in effect. `;
    // If the outcome is unknown, the user is told to look, even when `done` is 0. Otherwise the
    // trailing space is cut off, and an empty text gives way to "Nothing was changed."
    return isUnknown
        ? `${before}The server may have finished this one. Refresh the table (F5) to see.`
        : before.trimEnd() || "Nothing was changed.";
}

/** The server's message, and what it means for the table. */
const RefusalNote = ({ refusal }: { refusal: Refusal }): ReactNode => (
    <p className="failed" role="alert">
        {refusal.why.replace(/\.?$/, ".")} {refusal.code !== undefined && <small>{refusal.code}</small>} {whatStays(refusal)}
    </p>
);

interface StepProps {
    tab: string;
    step: DesignStep;
    /**
     * Undefined if the change can't be undone on its own. The step then has no undo button.
     */
    entry: Entry | undefined;
    /**
     * Set only on the step that was refused, which then shows the message below its SQL.
     */
    refusal: Refusal | undefined;
}

function Step({ tab, step, entry, refusal }: StepProps): ReactNode {
    return (
        <li data-change={kinds[step.does]}>
            <i role="img" aria-label={kinds[step.does]}>
                {signs[step.does]}
            </i>
            <div>
                <pre>
                    <SqlText text={writtenSql(step)} />
                </pre>
                {refusal && <RefusalNote refusal={refusal} />}
            </div>
            {entry && <IconButton icon="undo" label="Undo this change" onClick={() => undoEntry(tab, entry)} />}
        </li>
    );
}

/** Shows the exact statements that will change the table, and the button that runs them. */
export function DesignPanel({ tab, design, connection }: { tab: string; design: Design; connection: string }): ReactNode {
    // `plan` may be absent, and `saving` is set only while statements run, when the progress and
    // Cancel replace the two command buttons.
    const { draft, plan, refusal, news, saving, read } = design;
    const isNew = !draft.before;
    // An existing table goes by the name it has in the database, even while the draft renames it.
    // A new one may still have no name, so the button falls back to "the table".
    const name = draft.before?.name ?? draft.name;
    // While something is lacking, the plan's own problem and the note that nothing differs are
    // both held back, so the user first sees what to fill in.
    const lacking = missing(draft, read.offers.engine);
    // Without a plan the list is empty. The note about the database already having everything
    // therefore also checks that there is a plan.
    const steps = plan?.steps ?? [];
    // A connection that isn't found counts as writable here. This value only chooses the text in
    // the head.
    const isReadOnly = connectionOf(connection)?.readOnly ?? false;
    // Steps are matched by their SQL, since the plan may have been made anew after the refusal.
    // With steps A, B and C and a refusal of B this is 1. If an edit has changed B, it is -1, and
    // the refused step is shown above the list with its message. A refusal without a step gives -1
    // too, but its note stands at the top of the panel.
    const refused = steps.findIndex(({ sql }) => sql === refusal?.step?.sql);
    return (
        <section
            ref={keepFree}
            className="panel design-panel"
            data-region="panel"
            aria-label="Unsaved changes"
            // An open cell closes only with the click. Otherwise its change could move the button away from the pointer.
            onMouseDown={(event) => (event.target as Element).closest("button") && event.preventDefault()}
        >
            <div className="panel-head">
                <h2>{isNew ? `New table ${name}` : `${counted(changeCount(draft), "change")} to ${name}`}</h2>
                <small>
                    {isReadOnly
                        ? "This connection is read-only, so nothing can be saved."
                        : read.offers.isTransactional
                          ? "One transaction"
                          : "Each statement is permanent as soon as it has run"}
                </small>
                <span className="push" />
                {saving ? (
                    <>
                        <Ring />
                        <span role="status">
                            Statement {Math.min(saving.step + 1, saving.of)} of {saving.of}
                        </span>
                        <button type="button" className="plain-button" onClick={saving.cancel}>
                            Cancel
                        </button>
                    </>
                ) : (
                    <>
                        <CommandButton command="undoAll" icon="undo" kind="plain">
                            Undo all
                        </CommandButton>
                        <CommandButton command="saveDesign" icon="save" kind="next">
                            {`${isNew ? "Create" : "Change"} ${name || "the table"}…`}
                        </CommandButton>
                    </>
                )}
            </div>
            <div className="scroll">
                {news !== undefined && (
                    <p className="warning" role="alert">
                        <Icon name="warning" />
                        <span>{news}</span>
                    </p>
                )}
                {refusal && !refusal.step && (
                    <div className="cost">
                        <RefusalNote refusal={refusal} />
                    </div>
                )}
                {plan?.problem !== undefined && lacking.length === 0 && (
                    <p className="warning failed" role="alert">
                        <Icon name="failed" />
                        <span>{plan.problem}</span>
                    </p>
                )}
                {steps.map((step) => {
                    // If no single row can be found, the warning about lost data still appears,
                    // just without its link. The link undoes the whole change to that row, not
                    // only the part that loses data.
                    const entry = entryOf(draft, step);
                    return (
                        step.loses !== undefined && (
                            <p key={step.sql} className="warning">
                                <Icon name="warning" />
                                <span>
                                    Loses data: {step.loses}{" "}
                                    {entry && (
                                        <button type="button" className="link" onClick={() => undoEntry(tab, entry)}>
                                            {step.does === "drop" ? `Keep ${step.about}` : `Leave ${step.about} as it is`}
                                        </button>
                                    )}
                                </span>
                            </p>
                        )
                    );
                })}
                {steps.map(
                    ({ sql, breaks }) =>
                        breaks !== undefined && (
                            <p key={sql} className="warning">
                                <Icon name="warning" />
                                <span>{breaks}</span>
                            </p>
                        ),
                )}
                {[...new Set(steps.flatMap(({ fails }) => fails ?? []))].map((fails) => (
                    <p key={fails} className="warning failed">
                        <Icon name="failed" />
                        <span>{fails}</span>
                    </p>
                ))}
                {steps.some(({ costs }) => costs) && (
                    <p className="cost">{[...new Set(steps.flatMap(({ costs }) => costs ?? []))].join(" ")}</p>
                )}
                {/* Reminders would only disturb a user who is still typing. */}
                {(design.field ? [] : lacking).map(({ text }, at) => (
                    <p key={at} className="cost">
                        {text}
                    </p>
                ))}
                {plan && plan.problem === undefined && steps.length === 0 && lacking.length === 0 && (
                    <p className="cost">The database already has all of this, worded differently.</p>
                )}
                <ul className="statements selectable" tabIndex={0}>
                    {refusal?.step && refused < 0 && (
                        <Step tab={tab} step={refusal.step} entry={entryOf(draft, refusal.step)} refusal={refusal} />
                    )}
                    {steps.map((step, at) => (
                        <Step
                            key={at}
                            tab={tab}
                            step={step}
                            entry={isNew || saving ? undefined : entryOf(draft, step)}
                            refusal={at === refused ? refusal : undefined}
                        />
                    ))}
                </ul>
            </div>
        </section>
    );
}
