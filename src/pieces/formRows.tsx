/*
 * Builds the rows of a form, from a plain text field to a file path, a choice and a secret. The
 * specific rows hand `Row` a function that draws their control, and `Row` calls it with a
 * generated id that ties the label to that control. No input is stored here: values come in as
 * props and changes go out through `onValue`, so a field shows a change only after the caller
 * passes the new value back.
 */
import { useId, type ComponentProps, type ReactNode } from "react";
import { chooseFile } from "../files/chooseFile.ts";
import { IconButton } from "./buttons.tsx";

interface RowProps {
    label: string;
    hint?: ReactNode;
    /**
     * Must put the id on the control, or the label names nothing and a click on it doesn't focus
     * the field.
     */
    children: (id: string) => ReactNode;
}

/** A labelled row of a form. */
export function Row({ label, hint, children }: RowProps): ReactNode {
    const id = useId();
    return (
        <div className="form-row">
            <label className="form-label" htmlFor={id}>
                {label}
            </label>
            <div>
                {children(id)}
                {hint && <small>{hint}</small>}
            </div>
        </div>
    );
}

/**
 * Other input props, such as `type` or `placeholder`, reach the input unchanged.
 */
interface TextRowProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
    label: string;
    hint?: ReactNode;
    value: string | undefined;
    onValue: (value: string) => void;
}

/**
 * An undefined value becomes "", since React would otherwise treat the input as uncontrolled until
 * the first value arrives. The given props are spread first, so they can't replace the class or
 * turn on completion and spell checking.
 */
function TextField({ value = "", onValue, ...input }: Omit<TextRowProps, "label" | "hint">): ReactNode {
    return (
        <input
            {...input}
            className="field"
            value={value}
            autoComplete="off"
            spellCheck={false}
            onChange={(event) => onValue(event.target.value)}
        />
    );
}

export function TextRow({ label, hint, ...field }: TextRowProps): ReactNode {
    return (
        <Row label={label} hint={hint}>
            {(id) => <TextField {...field} id={id} />}
        </Row>
    );
}

interface FileRowProps extends TextRowProps {
    /** The purpose of the file: "Choose the SQLite database". */
    title: string;
}

/** A path that can be typed, pasted or chosen. */
export function FileRow({ title, label, hint, ...field }: FileRowProps): ReactNode {
    // An empty path is passed on as undefined. If no file is chosen, the typed path stays.
    const choose = async (): Promise<void> => {
        const chosen = await chooseFile({ title, verb: "Choose", near: field.value || undefined });
        if (chosen) {
            field.onValue(chosen.path);
        }
    };
    return (
        <Row label={label} hint={hint}>
            {(id) => (
                <span className="file-row">
                    <TextField {...field} id={id} />
                    <IconButton icon="open" label={title} disabled={field.readOnly} onClick={() => void choose()} />
                </span>
            )}
        </Row>
    );
}

interface ChoiceRowProps<Id extends string> {
    label: string;
    hint?: ReactNode;
    /**
     * Maps each value to the words shown for it, in the order of the object's keys.
     */
    choices: Record<Id, string>;
    value: Id;
    onValue: (value: Id) => void;
}

export function ChoiceRow<Id extends string>({ label, hint, choices, value, onValue }: ChoiceRowProps<Id>): ReactNode {
    return (
        <Row label={label} hint={hint}>
            {(id) => (
                <select id={id} className="field" value={value} onChange={(event) => onValue(event.target.value as Id)}>
                    {Object.entries<string>(choices).map(([choice, words]) => (
                        <option key={choice} value={choice}>
                            {words}
                        </option>
                    ))}
                </select>
            )}
        </Row>
    );
}

interface SecretRowProps {
    label: string;
    /** The typed secret. An empty one deletes the saved one. */
    typed: string | undefined;
    /** Whether a secret is already saved. It is never shown. */
    isKept?: boolean;
    /**
     * Undefined means that nothing is typed and a saved secret stays.
     */
    onValue: (value: string | undefined) => void;
    whyNoKeyring?: string;
    /** What happens to the secret without a keyring. */
    withoutKeyring?: string;
}

/** A field for a password that goes to the keyring and is never read back. */
export function SecretRow({
    label,
    typed,
    isKept,
    onValue,
    whyNoKeyring,
    withoutKeyring = "Pelquin asks once after each start",
}: SecretRowProps): ReactNode {
    // Only the delete button yields "", because the field turns an emptied input into undefined.
    // Typing "a" and removing it therefore keeps the saved secret, and doing so after a click on
    // the button takes the deletion back.
    const isForgotten = isKept && typed === "";
    // `withoutKeyring` continues this sentence, so it must be a clause without a full stop.
    const where = whyNoKeyring ? `This computer has no keyring, so ${withoutKeyring}` : "Saved in this computer's keyring";
    return (
        <TextRow
            label={label}
            type="password"
            value={typed}
            placeholder={isKept && !isForgotten ? "••••••••••••" : undefined}
            onValue={(value) => onValue(value === "" ? undefined : value)}
            hint={
                isForgotten ? (
                    "It will be deleted when you save"
                ) : (
                    <>
                        {where}
                        {isKept && typed === undefined && (
                            <>
                                {". "}
                                <button type="button" className="link" onClick={() => onValue("")}>
                                    Delete it
                                </button>
                            </>
                        )}
                    </>
                )
            }
        />
    );
}
