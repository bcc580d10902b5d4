/*
 * Shows the fields for a table's name and comment and writes what is typed into the tab's draft.
 * Each field keeps its text in the DOM while the user types and hands it over when it is finished:
 * by losing the focus, or when the open field is asked to finish from elsewhere. Enter and Escape
 * both move the focus to the grid, so the blur that follows does the applying, or finds nothing to
 * apply. A change that leaves the draft equal never reaches the store.
 */
import { useEffect, useRef, type ReactNode } from "react";
import type { EngineId } from "../../language/engines.ts";
import { isEqual, nameTable, type Draft } from "./designDraft.ts";
import { designIn, edit } from "./designStore.ts";
import { goTo } from "./editing.ts";
import { fieldOpened, meantText } from "./openField.ts";
import { tablePath } from "./keyText.ts";
import { hasComments } from "./sections.ts";
import { focusArrived } from "../workspace/focus.ts";
import { readName, splitOutside, storedName } from "./writtenNames.ts";

/** Only a new table can be put into another schema. */
function named(engine: EngineId, draft: Draft, typed: string): Draft {
    const { before, schema } = draft;
    // For an existing table a dot is part of the name. For a new one, `sales.orders` becomes two
    // names, while a dot within quotes doesn't separate. Oracle's names are converted to their
    // stored form in both cases.
    const names = (before ? [typed] : splitOutside(typed, ".")).map((name) =>
        engine === "oracle" ? storedName(engine, name) : before ? name : readName(name),
    );
    // Two names are taken as schema and table only if the draft has a schema. Otherwise the pieces
    // are joined again, so `a.b.c` is one name in the present schema.
    return names.length === 2 && schema !== "" ? nameTable(draft, names[0]!, names[1]!) : nameTable(draft, schema, names.join("."));
}

interface FieldProps {
    tab: string;
    label: string;
    value: string;
    placeholder?: string;
    isFirst?: boolean;
    isSaving: boolean;
    /**
     * Called only with a text that differs from the one shown before.
     */
    take: (text: string) => void;
    /**
     * Must move the focus out of the field, as Enter relies on the blur to apply the text.
     */
    next: () => void;
}

/** The text is applied on Enter or when the field loses the focus. */
function Field({ tab, label, value, placeholder, isFirst, isSaving, take, next }: FieldProps): ReactNode {
    const field = useRef<HTMLTextAreaElement>(null);
    // Set by typing alone, so passing through a field never changes the draft.
    const isTouched = useRef(false);
    const shown = useRef(value);
    // Ends the registration made when the field got the focus.
    const forget = useRef<() => void>(undefined);
    useEffect(() => {
        // The value was changed by undo or by a save.
        field.current!.value = value;
        shown.current = value;
        isTouched.current = false;
    }, [value]);
    useEffect(() => {
        if (isFirst) {
            focusArrived(field.current!);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- only when it appears
    }, []);
    // Can run twice for one text, first through the registered callback and then on blur. `take`
    // below ignores a change that makes no difference.
    const finish = (): void => {
        const typed = meantText(shown.current, field.current!.value);
        if (isTouched.current && typed !== shown.current) {
            take(typed);
        }
    };
    return (
        <label>
            {label}
            {/* An <input> would join the lines of a comment. */}
            <textarea
                ref={field}
                className="field"
                aria-label={label}
                rows={1}
                defaultValue={value}
                placeholder={placeholder}
                readOnly={isSaving}
                spellCheck={false}
                onChange={() => {
                    isTouched.current = true;
                }}
                onFocus={() => {
                    forget.current = fieldOpened(tab, () => {
                        finish();
                        return true;
                    });
                }}
                onBlur={() => {
                    forget.current?.();
                    finish();
                }}
                onKeyDown={(event) => {
                    // While an input method is composing, Enter confirms its suggestion and must
                    // not leave the field.
                    if (event.key === "Enter" && !event.nativeEvent.isComposing) {
                        event.preventDefault();
                        next();
                    } else if (event.key === "Escape") {
                        // The text and the mark are reset before the focus moves, otherwise the
                        // blur would apply what was just discarded.
                        event.currentTarget.value = value;
                        isTouched.current = false;
                        next();
                    }
                }}
            />
        </label>
    );
}

interface Props {
    tab: string;
    engine: EngineId;
    draft: Draft;
    /** The default schema, which needn't be typed. */
    schema: string;
    /** Whether the name field gets the focus. */
    isAsked: boolean;
    isSaving: boolean;
}

/** The table's own name and comment. */
export function TableFields({ tab, engine, draft, schema, isAsked, isSaving }: Props): ReactNode {
    const root = useRef<HTMLDivElement>(null);
    // Starts from the draft in the store, not from the one last rendered, so an edit made in
    // between isn't overwritten.
    const take = (change: (draft: Draft) => Partial<Draft>): void => {
        const now = designIn(tab)!.draft;
        const changed = { ...now, ...change(now) };
        if (!isEqual(changed, now)) {
            edit(tab, changed);
        }
    };
    const next = (): void => {
        // The grid is looked up under the same parent element, so the two must stay siblings or
        // close to it. Focusing it blurs the field, which applies the text before the next step.
        root.current!.parentElement!.querySelector<HTMLElement>(".design-grid")!.focus();
        const [first] = draft.columns;
        // A table whose single column has no name yet leads straight on to that column's first
        // cell.
        if (draft.columns.length === 1 && first!.now.name === "") {
            goTo(tab, "columns", { row: first!.id, at: 0, cell: 0 }, {});
        }
    };
    return (
        <div className="table-fields" data-region="bar" ref={root}>
            <Field
                tab={tab}
                label="Table"
                value={draft.before || draft.name === "" ? draft.name : tablePath({ schema }, draft.schema, draft.name)}
                placeholder="its name"
                isFirst={isAsked || draft.name === ""}
                isSaving={isSaving}
                take={(text) => take((now) => named(engine, now, text))}
                next={next}
            />
            {hasComments[engine] && (
                <Field
                    tab={tab}
                    label="Comment"
                    value={draft.comment}
                    isSaving={isSaving}
                    take={(comment) => take(() => ({ comment }))}
                    next={next}
                />
            )}
        </div>
    );
}
