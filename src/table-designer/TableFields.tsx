import { useRef, type ReactNode } from "react";
import type { EngineId } from "../../language/engines.ts";
import type { Draft } from "./designDraft.ts";
import { edit } from "./designStore.ts";
import { goTo } from "./editing.ts";
import { fieldOpened } from "./openField.ts";
import { tablePath } from "./keyText.ts";
import { hasComments } from "./sections.ts";
import { readName, splitOutside } from "./writtenNames.ts";

/** Only a new table can be put into another schema. */
function named(draft: Draft, typed: string): Draft {
    const names = splitOutside(typed, ".").map(readName);
    return draft.before || names.length !== 2 || draft.schema === ""
        ? { ...draft, name: draft.before ? typed : names.join(".") }
        : { ...draft, schema: names[0]!, name: names[1]! };
}

interface FieldProps {
    label: string;
    value: string;
    placeholder?: string;
    isFirst?: boolean;
    take: (text: string) => void;
    next: () => void;
}

/** Holds from Enter on, or when it is left. */
function Field({ label, value, placeholder, isFirst, take, next }: FieldProps): ReactNode {
    const forget = useRef<() => void>(undefined);
    const finish = (typed: string): void => {
        if (typed !== value) {
            take(typed);
        }
    };
    return (
        <label>
            {label}
            <input
                key={value}
                className="field"
                defaultValue={value}
                placeholder={placeholder}
                autoFocus={isFirst}
                spellCheck={false}
                onFocus={({ target }) => {
                    forget.current = fieldOpened(() => {
                        finish(target.value.trim());
                        return true;
                    });
                }}
                onBlur={({ target }) => {
                    forget.current?.();
                    finish(target.value.trim());
                }}
                onKeyDown={(event) => {
                    if (event.key === "Enter" && !event.nativeEvent.isComposing) {
                        next();
                    } else if (event.key === "Escape") {
                        event.currentTarget.value = value;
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
    /** Need not be named. */
    schema: string;
}

/** The table's own name and comment. */
export function TableFields({ tab, engine, draft, schema }: Props): ReactNode {
    const root = useRef<HTMLDivElement>(null);
    const next = (): void => {
        root.current!.parentElement!.querySelector<HTMLElement>(".design-grid")!.focus();
        const [first] = draft.columns;
        if (draft.columns.length === 1 && first!.now.name === "") {
            goTo(tab, "columns", { row: first!.id, cell: 0 }, {});
        }
    };
    return (
        <div className="table-fields" ref={root}>
            <Field
                label="Table"
                value={draft.before || draft.name === "" ? draft.name : tablePath({ schema }, draft.schema, draft.name)}
                placeholder="its name"
                isFirst
                take={(text) => edit(tab, named(draft, text))}
                next={next}
            />
            {hasComments[engine] && (
                <Field label="Comment" value={draft.comment} take={(comment) => edit(tab, { ...draft, comment })} next={next} />
            )}
        </div>
    );
}
