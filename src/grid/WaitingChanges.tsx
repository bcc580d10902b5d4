import type { ReactNode } from "react";
import { CommandButton, IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { keepFree } from "../pieces/toasts.tsx";
import { takeBack } from "./editing.ts";
import type { GridModel } from "./gridModel.ts";
import type { changeKind } from "./gridView.ts";

type ChangeKind = ReturnType<typeof changeKind>;

const signs: Record<ChangeKind, string> = { new: "+", deleted: "−", changed: "~" };

interface WaitingChangesProps {
    title: string;
    /** What holds for all of them. */
    note: string;
    /** A `WaitingChange` for each. */
    children: ReactNode;
    /** Below the list. */
    more?: ReactNode;
}

/** What will happen to the rows, and the button that does it: the tab's commands "saveRows" and "undoAll". */
export function WaitingChanges({ title, note, children, more }: WaitingChangesProps): ReactNode {
    return (
        <section ref={keepFree} className="panel pending-changes" data-region="panel" aria-label="Unsaved changes">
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
    /** Of the row. */
    name: string;
    kind: ChangeKind;
    children: ReactNode;
}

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
    /** What others have done. */
    children: ReactNode;
    /** Whether the row is still there. */
    isThere: boolean;
    keepTheirs: () => void;
    keepMine: () => void;
}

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
