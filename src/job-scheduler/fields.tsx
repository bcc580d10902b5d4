/*
 * Renders form controls whose values belong to the parent: each gets `value` and hands edits back
 * through `onValue`. The number field also keeps the text being typed, since a half-typed text may
 * not stand for any number yet; its `FieldForm` converts both ways.
 */
import { useRef, useState, type ReactNode } from "react";
import type { FieldForm } from "./fieldTexts.ts";

interface NumberFieldProps {
    label: string;
    value: number;
    form: FieldForm;
    /**
     * Called only with a number that the form accepts and that differs from `value`.
     */
    onValue: (value: number) => void;
    /** In characters. */
    width?: number;
    placeholder?: string;
}

/** A field for a number. An invalid text stays in the field, marked, until it is corrected. */
export function NumberField({ label, value, form, onValue, width = 4, placeholder }: NumberFieldProps): ReactNode {
    const [typed, setTyped] = useState<{ text: string; value: number }>();
    const input = useRef<HTMLInputElement>(null);
    // The typed text counts only while its number is still the parent's. With 3 in a count field,
    // clearing it stores "" with 3, so the field stays empty and the parent keeps 3. If the parent
    // then passes 5, the draft no longer matches and "5" appears.
    const text = typed?.value === value ? typed.text : form.show(value);
    return (
        <input
            ref={(element) => {
                input.current = element;
                // This callback is a new function on each render, so React calls it again each
                // time and the validity follows the text. React also passes null on detaching,
                // hence the `?.`.
                element?.setCustomValidity(form.read(text) === undefined ? `${label}: ${form.wants}` : "");
            }}
            className="field"
            aria-label={label}
            value={text}
            size={width}
            placeholder={placeholder}
            autoComplete="off"
            data-hint={form.read(text) === undefined ? form.wants : undefined}
            onChange={({ target }) => {
                const read = form.read(target.value);
                setTyped({ text: target.value, value: read ?? value });
                // Typing "03" over 3 keeps that text but reports nothing, since the number is the
                // same.
                if (read !== undefined && read !== value) {
                    onValue(read);
                }
            }}
            onBlur={() => form.read(text) !== undefined && setTyped(undefined)}
        />
    );
}

interface TextFieldProps {
    label: string;
    value: string;
    onValue: (value: string) => void;
    placeholder?: string;
    width?: number;
    /** Suggestions for the text. */
    offers?: readonly string[];
    /** Whether the field gets the focus when the page appears. */
    isFirst?: boolean;
}

export function TextField({ label, value, onValue, placeholder, width = 20, offers, isFirst }: TextFieldProps): ReactNode {
    // "Job name" gives the id "offers-Job-name", so fields with offers need different labels on
    // one page.
    const list = offers && `offers-${label.replaceAll(" ", "-")}`;
    return (
        <>
            <input
                className="field"
                {...(isFirst && { "data-focus": true })}
                aria-label={label}
                value={value}
                size={width}
                placeholder={placeholder}
                list={list}
                autoComplete="off"
                spellCheck={false}
                onChange={({ target }) => onValue(target.value)}
            />
            {offers && (
                <datalist id={list}>
                    {offers.map((offer) => (
                        <option key={offer} value={offer} />
                    ))}
                </datalist>
            )}
        </>
    );
}

interface ChoiceFieldProps<Value extends string | number> {
    label: string;
    value: Value;
    /** In display order. A value that isn't in the list is shown as it is. */
    choices: readonly (readonly [Value, string])[];
    onValue: (value: Value) => void;
}

export function ChoiceField<Value extends string | number>({ label, value, choices, onValue }: ChoiceFieldProps<Value>): ReactNode {
    // `value` is now certain to be in `all`, so `findIndex` finds it. Options carry positions, as
    // the DOM returns only strings: "1" leads back to `all[1]`, where a number is still a number.
    const all = choices.some(([choice]) => choice === value) ? choices : [[value, String(value)] as const, ...choices];
    return (
        <select
            className="field"
            aria-label={label}
            value={all.findIndex(([choice]) => choice === value)}
            onChange={({ target }) => onValue(all[Number(target.value)]![0])}
        >
            {all.map(([choice, words], at) => (
                <option key={choice} value={at}>
                    {words}
                </option>
            ))}
        </select>
    );
}
