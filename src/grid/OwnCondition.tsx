import type { ReactNode } from "react";

interface OwnConditionProps {
    /** The keyword that precedes the condition when it is sent, such as "WHERE". */
    word: string;
    label: string;
    placeholder: string;
    value: string;
    set: (value: string) => Promise<void>;
}

/** A condition in the language of the data source. It is applied on Enter or when its field loses the focus. */
export function OwnCondition({ word, label, placeholder, value, set }: OwnConditionProps): ReactNode {
    return (
        <label className="where">
            <code>{word}</code>
            <input
                className="field"
                // The user opened the field to type into it.
                autoFocus={value === ""}
                defaultValue={value}
                spellCheck={false}
                aria-label={label}
                placeholder={placeholder}
                onBlur={({ target }) => target.value !== value && void set(target.value)}
                onKeyDown={({ key, currentTarget }) => {
                    if (key === "Enter") {
                        void set(currentTarget.value);
                    }
                }}
            />
        </label>
    );
}
