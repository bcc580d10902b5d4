/*
 * Turns a value into something visible: strings and decoded bytes go to a text view that is loaded
 * on demand, other bytes become an image or a grid of hex rows. `ShownValue` picks the renderer
 * from the value's type and the requested form, and each renderer keeps its own state and releases
 * what it has opened. The form itself is held by the caller, which gets the user's pick through
 * `FormChoice`.
 */
import { useEffect, useId, useMemo, useRef, useState, type ReactNode } from "react";
import type { TextView } from "../../editor/textView.ts";
import { Ring } from "../../pieces/Signs.tsx";
import { GridCells } from "../GridCells.tsx";
import { GridModel } from "../gridModel.ts";
import { hexRowCount, hexRows } from "./hexRows.ts";
import { layOut } from "./layOut.ts";
import { pictureType, textIn, type ValueForm } from "./valueForms.ts";

export type Value = string | Uint8Array<ArrayBuffer>;

const names: Record<ValueForm, string> = { picture: "Picture", json: "JSON", xml: "XML", text: "Text", hex: "Bytes" };

/**
 * Expects an `Error`, since the cast checks nothing at run time.
 */
export const reasonOf = (error: unknown): string => (error as Error).message;

export const Waiting = ({ children }: { children: string }): ReactNode => (
    <p className="value-note" role="status">
        <Ring /> {children}
    </p>
);

/**
 * Works in two effects: the first creates the view once, the second fills it. The view is kept in
 * state, not in a ref, so that its arrival renders again and starts the second effect.
 */
function Text({ text, form }: { text: string; form: "json" | "xml" | "text" }): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    const [view, setView] = useState<TextView>();
    const [isLayingOut, setLayingOut] = useState(false);
    const [problem, setProblem] = useState<string>();
    useEffect(() => {
        let opened: TextView | undefined;
        let isGone = false;
        const open = async (): Promise<void> => {
            const { createTextView } = await import("../../editor/textView.ts");
            // The import can finish after the component has been removed. By then the host element
            // is gone, and the cleanup that would remove a new view has already run.
            if (!isGone) {
                opened = createTextView(host.current!, "Value");
                setView(opened);
            }
        };
        open().catch((error: unknown) => setProblem(reasonOf(error)));
        return () => {
            isGone = true;
            opened?.remove();
        };
    }, []);
    useEffect(() => {
        if (!view) {
            return undefined;
        }
        setProblem(undefined);
        const controller = new AbortController();
        // `layOut` returns either a string, which is shown at once without a waiting note, or a
        // promise.
        const shown = form === "text" ? text : layOut({ form, text }, controller.signal);
        if (typeof shown === "string") {
            view.show(shown, form);
            return undefined;
        }
        // Clears the previous text, which would otherwise stand below the waiting note as if it
        // belonged to the new value.
        view.show("", form);
        setLayingOut(true);
        const end = (show: () => void): void => {
            // A late result for an earlier value must neither overwrite the current text nor end
            // its waiting note.
            if (!controller.signal.aborted) {
                setLayingOut(false);
                show();
            }
        };
        shown.then(
            (laidOut) => end(() => view.show(laidOut, form)),
            (error: unknown) => end(() => setProblem(reasonOf(error))),
        );
        return () => {
            controller.abort();
            // After the abort, `end` does nothing, so the note has to be cleared here. If the next
            // value is shown at once, no other code would do it.
            setLayingOut(false);
        };
    }, [view, text, form]);
    return (
        <>
            {problem !== undefined && <p className="value-note failed">{problem}</p>}
            {isLayingOut && <Waiting>Formatting the text</Waiting>}
            <div className="value-text" ref={host} />
        </>
    );
}

function Picture({ bytes }: { bytes: Uint8Array<ArrayBuffer> }): ReactNode {
    // Memoized because `setSize` renders again, and a new address each time would load the image
    // again.
    const address = useMemo(() => URL.createObjectURL(new Blob([bytes], { type: pictureType(bytes) })), [bytes]);
    const [size, setSize] = useState("");
    // The browser keeps the blob in memory until its address is revoked, so this runs for each
    // replaced address and on removal.
    useEffect(() => () => URL.revokeObjectURL(address), [address]);
    return (
        <figure className="value-picture">
            <img
                src={address}
                alt="The value as a picture"
                onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => setSize(`${naturalWidth} × ${naturalHeight} pixels`)}
                onError={() => setSize("These bytes begin like a picture, but can't be shown as one.")}
            />
            <figcaption>{size}</figcaption>
        </figure>
    );
}

function Bytes({ bytes }: { bytes: Uint8Array }): ReactNode {
    // The model lasts as long as the same array is passed; another array, even with equal bytes,
    // builds a new one.
    const model = useMemo(() => {
        const rows = new GridModel(hexRows(bytes));
        rows.widest = 600;
        rows.setRowCount(hexRowCount(bytes), true);
        return rows;
    }, [bytes]);
    return (
        <div className="value-bytes">
            <GridCells model={model} label="Bytes" />
        </div>
    );
}

/** Shows a value in one of its forms. */
export function ShownValue({ value, form }: { value: Value; form: ValueForm }): ReactNode {
    if (typeof value === "string") {
        return <Text text={value} form={form as "json" | "xml" | "text"} />;
    }
    switch (form) {
        case "picture":
            return <Picture bytes={value} />;
        case "hex":
            return <Bytes bytes={value} />;
        default:
            // Relies on the caller to request a text form only for bytes that `textIn` can decode.
            return <Text text={textIn(value)!} form={form} />;
    }
}

interface FormChoiceProps {
    forms: readonly ValueForm[];
    form: ValueForm | undefined;
    choose: (form: ValueForm) => void;
}

/** Renders nothing if there is no choice. */
export function FormChoice({ forms, form, choose }: FormChoiceProps): ReactNode {
    // Radio buttons with the same name exclude each other, so each instance needs a name of its
    // own.
    const group = useId();
    return (
        forms.length > 1 && (
            <span className="segments" role="radiogroup" aria-label="Shown as">
                {forms.map((each) => (
                    <label key={each}>
                        <input type="radio" name={group} checked={each === form} onChange={() => choose(each)} />
                        {names[each]}
                    </label>
                ))}
            </span>
        )
    );
}
