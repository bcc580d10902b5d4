/*
 * Renders editable fields for values that several selected files may share, differ in or lack.
 * Nothing is stored here: what the files have and what the user has entered both come in as props,
 * and each edit goes back through a callback. An entered value has three forms, which must be kept
 * apart: undefined means untouched, null means to be removed, and a string is the new text.
 */
import type { ReactNode } from "react";
import type { Shared } from "../../../backend/azure-storage/properties/summary.ts";
import { IconButton } from "../../pieces/buttons.tsx";
import type { NewNamed } from "./changeDraft.ts";

interface ValueFieldProps {
    name: string;
    shared: Shared | undefined;
    /** The number of selected files. */
    files: number;
    /** The text that the user has entered. Null removes the value. */
    typed: string | null | undefined;
    disabled: boolean;
    change: (text: string | null) => void;
}

/** The placeholder of an empty field. */
function hintFor({ shared, files, typed }: ValueFieldProps): string | undefined {
    // Must come first: a removal is announced regardless of how many files have the value now.
    if (typed === null) {
        return "Will be removed";
    }
    // No hint is needed if nothing is known about the value, or if all files have the same one,
    // because then the field itself shows it.
    if (!shared || (shared.value !== undefined && shared.files === files)) {
        return undefined;
    }
    // With 10 files selected, a value that 3 of them share gives "3 of 10 have it: red". If those
    // 3 differ, it is "3 of 10 have it, and differ", and if all 10 have one but not the same,
    // "They differ".
    const has = `${shared.files.toLocaleString("en")} of ${files.toLocaleString("en")} have it`;
    return shared.files === files ? "They differ" : `${has}${shared.value === undefined ? ", and differ" : `: ${shared.value}`}`;
}

/** A field for a value that all files share. If they differ, a placeholder says so. */
export function ValueField(props: ValueFieldProps): ReactNode {
    const { name, shared, files, typed, disabled, change } = props;
    // Both conditions are needed. A value that only 3 of 10 files have must not appear as the
    // content of the field, since it would look as if all had it, so it is left to the
    // placeholder.
    const isShared = shared?.value !== undefined && shared.files === files;
    return (
        <input
            className="field"
            aria-label={name}
            data-changed={typed !== undefined || undefined}
            value={typed === undefined ? (isShared ? shared.value : "") : (typed ?? "")}
            placeholder={hintFor(props)}
            disabled={disabled}
            autoComplete="off"
            spellCheck={false}
            onChange={({ target: { value } }) => change(value)}
        />
    );
}

interface NamedValuesProps {
    title: string;
    known: Record<string, Shared>;
    files: number;
    typed: Record<string, string | null>;
    added: readonly NewNamed[];
    disabled: boolean;
    change: (name: string, text: string | null) => void;
    /** Discards what the user has entered. */
    undo: (name: string) => void;
    /**
     * Receives the complete list of new lines, not just the one that was edited.
     */
    add: (added: NewNamed[]) => void;
}

/** Metadata or tags: the existing ones, and an empty line to add another. */
export function NamedValues({ title, known, files, typed, added, disabled, change, undo, add }: NamedValuesProps): ReactNode {
    // Blank lines are dropped and one is put at the end, so there is always exactly one to type
    // into. As soon as the user types in it, it counts as filled and the next render adds another
    // below.
    const lines = [...added.filter(({ name, value }) => name !== "" || value !== ""), { name: "", value: "" }];
    // `with` copies the list, so the props stay unchanged. The copy includes the blank last line
    // unless that is the one being edited: changing the first of two lines hands over both.
    // Whoever reads `added` must therefore expect blank entries.
    const write = (at: number, line: Partial<NewNamed>): void => add(lines.with(at, { ...lines[at]!, ...line }));
    return (
        <section className="named-values" aria-label={title}>
            <h3>{title}</h3>
            {Object.keys(known)
                .toSorted()
                .map((name) => (
                    <div key={name}>
                        <span data-hint={name}>{name}</span>
                        <ValueField
                            {...{ name, files, disabled }}
                            shared={known[name]}
                            typed={typed[name]}
                            change={(text) => change(name, text)}
                        />
                        {typed[name] === undefined ? (
                            <IconButton icon="close" label={`Take ${name} away`} disabled={disabled} onClick={() => change(name, null)} />
                        ) : (
                            <IconButton icon="undo" label={`Leave ${name} as it is`} onClick={() => undo(name)} />
                        )}
                    </div>
                ))}
            {!disabled
                && lines.map(({ name, value }, at) => (
                    // The lines can only be identified by their position.
                    <div key={at}>
                        <input
                            className="field"
                            aria-label="New name"
                            placeholder="New name"
                            value={name}
                            autoComplete="off"
                            spellCheck={false}
                            onChange={({ target }) => write(at, { name: target.value })}
                        />
                        <input
                            className="field"
                            aria-label={`Value of ${name || "the new name"}`}
                            placeholder="Value"
                            value={value}
                            autoComplete="off"
                            spellCheck={false}
                            onChange={({ target }) => write(at, { value: target.value })}
                        />
                    </div>
                ))}
        </section>
    );
}
