/*
 * Writes the text to the clipboard on click and, once that has succeeded, shows a check mark for a
 * moment.
 */
import { Check, Copy } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";

interface Props {
    label: string;
    text: string;
    /** Whether the label is shown next to the icon. */
    isLabelled?: boolean;
}

const confirmationMs = 1500;

export function CopyButton({ label, text, isLabelled = false }: Props): ReactNode {
    const [isCopied, setIsCopied] = useState(false);
    // The third argument of setTimeout is passed on, so the timer calls setIsCopied(false).
    // Another click within the 1500 ms leaves the state true, so the effect doesn't run again and
    // the first timer still counts.
    useEffect(() => {
        if (isCopied) {
            const timer = setTimeout(setIsCopied, confirmationMs, false);
            return () => clearTimeout(timer);
        }
        return undefined;
    }, [isCopied]);
    return (
        <button
            type="button"
            className="copy-button"
            aria-label={isCopied ? "Copied" : label}
            title={label}
            onClick={() => void navigator.clipboard.writeText(text).then(() => setIsCopied(true))}
        >
            {isCopied ? <Check /> : <Copy />}
            {isLabelled && label}
        </button>
    );
}
