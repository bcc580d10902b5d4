import type { ReactNode } from "react";

interface OwnConditionProps {
    /** What stands in front of it where it is sent: "WHERE". */
    word: string;
    label: string;
    placeholder: string;
    value: string;
    set: (value: string) => Promise<void>;
}

/** A condition in the words of whoever has the rows. It holds from Enter on, or when its field is left. */
export function OwnCondition({ word, label, placeholder, value, set }: OwnConditionProps): ReactNode {
    return (
        <label className="where">
            <code>{word}</code>
            <input
                className="field"
                // Whoever opens it goes on by typing.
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
