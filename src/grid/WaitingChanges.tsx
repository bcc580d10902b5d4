/*
 * Shows the changes that haven't been saved yet, with ways to save them, undo them or settle
 * conflicts. The panel supplies the frame and the commands for all changes, while its caller
 * passes the entries as children. An entry can take back its own change through the model. A
 * conflict note leaves both decisions to callbacks and holds no state.
 */
import type { ReactNode } from "react";
import { CommandButton, IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { keepFree } from "../pieces/toasts.tsx";
import { focusContent } from "../workspace/focus.ts";
import { takeBack } from "./editing.ts";
import type { GridModel } from "./gridModel.ts";
import type { changeKind } from "./gridView.ts";

/**
 * Taken from the function that classifies rows, so a new kind there is a type error in `signs`
 * until it has a sign, too.
 */
type ChangeKind = ReturnType<typeof changeKind>;

const signs: Record<ChangeKind, string> = { new: "+", deleted: "−", changed: "~" };

interface WaitingChangesProps {
    title: string;
    /** A note that applies to all changes. */
    note: string;
    /** One `WaitingChange` per change. */
    children: ReactNode;
    /** Content below the list. */
    more?: ReactNode;
}

/** Lists the pending changes, with buttons for the tab's commands "saveRows" and "undoAll". */
export function WaitingChanges({ title, note, children, more }: WaitingChangesProps): ReactNode {
    // The click handler is on the whole section, so it also covers buttons inside the entries and
    // in `more`. Their own handlers run first, and the focus moves afterwards. A click on plain
    // text has no button around it and leaves the focus alone, so text can be selected.
    return (
        <section
            ref={keepFree}
            className="panel pending-changes"
            data-region="panel"
            aria-label="Unsaved changes"
            // The buttons disappear with their changes, and the user continues in the rows.
            onClick={({ target }) => (target as Element).closest("button") && focusContent()}
        >
            <div className="panel-head">
                <h2>{title}</h2>
                <small>{note}</small>
                <span className="push" />
                <CommandButton command="undoAll" icon="undo" kind="plain">
                    Undo all
                </CommandButton>
                <CommandButton command="saveRows" icon="save" kind="next">
                    Save
                </CommandButton>
            </div>
            <ul className="statements selectable" tabIndex={0}>
                {children}
            </ul>
            {more}
        </section>
    );
}

interface WaitingChangeProps {
    model: GridModel;
    /** The row's name. */
    name: string;
    /**
     * Selects the sign and is also its spoken label, because "~" alone would say little to a
     * screen reader.
     */
    kind: ChangeKind;
    children: ReactNode;
}

/**
 * Undoing goes by the row's name, under which its changes are kept, and not by its position in the
 * grid.
 */
export function WaitingChange({ model, name, kind, children }: WaitingChangeProps): ReactNode {
    return (
        <li data-change={kind}>
            <i role="img" aria-label={kind}>
                {signs[kind]}
            </i>
            <div>{children}</div>
            <IconButton icon="undo" label="Undo this change" onClick={() => takeBack(model, name)} />
        </li>
    );
}

interface ConflictNoteProps {
    /** The changes made by others. */
    children: ReactNode;
    /** Whether the row still exists. */
    isThere: boolean;
    /**
     * Serves both cases. If the row is gone, the same callback stands behind "Drop my change", as
     * there is no other version to take.
     */
    keepTheirs: () => void;
    /**
     * Can only be called while the row exists, since its button is missing otherwise.
     */
    keepMine: () => void;
}

/**
 * The alert role makes screen readers announce a conflict that appears while the user is working
 * elsewhere.
 */
export function ConflictNote({ children, isThere, keepTheirs, keepMine }: ConflictNoteProps): ReactNode {
    return (
        <div className="conflict" role="alert">
            <Icon name="failed" />
            <span>{children}</span>
            <button type="button" className="plain-button" onClick={keepTheirs}>
                {isThere ? "Take theirs" : "Drop my change"}
            </button>
            {isThere && (
                <button type="button" className="plain-button" onClick={keepMine}>
                    Keep mine
                </button>
            )}
        </div>
    );
}
