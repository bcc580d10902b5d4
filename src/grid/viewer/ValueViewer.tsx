import { useEffect, useId, useMemo, useRef, useState, type ReactNode } from "react";
import type { TextView } from "../../editor/textView.ts";
import { IconButton } from "../../pieces/buttons.tsx";
import { looksLikePlan } from "../../plan/looksLikePlan.ts";
import { openPlanValue } from "../../plan/openPlanValue.ts";
import { Ring } from "../../pieces/Signs.tsx";
import { Grid } from "../Grid.tsx";
import { GridModel } from "../gridModel.ts";
import { useGrid } from "../useGrid.ts";
import { hexRowCount, hexRows } from "./hexRows.ts";
import { layOut } from "./layOut.ts";
import { formsOf, pictureType, textIn, type ValueForm } from "./valueForms.ts";

type Value = string | Uint8Array<ArrayBuffer>;

const names: Record<ValueForm, string> = { picture: "Picture", json: "JSON", xml: "XML", text: "Text", hex: "Bytes" };
/** A shorter wait is not worth a sign (ms). */
const patience = 200;

const reasonOf = (error: unknown): string => (error as Error).message;

const Waiting = ({ children }: { children: string }): ReactNode => (
    <p className="value-note" role="status">
        <Ring /> {children}
    </p>
);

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
        const shown = form === "text" ? text : layOut({ form, text }, controller.signal);
        if (typeof shown === "string") {
            view.show(shown, form);
            return undefined;
        }
        view.show("", form);
        setLayingOut(true);
        const end = (show: () => void): void => {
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
            setLayingOut(false);
        };
    }, [view, text, form]);
    return (
        <>
            {problem !== undefined && <p className="value-note failed">{problem}</p>}
            {isLayingOut && <Waiting>Laying the text out</Waiting>}
            <div className="value-text" ref={host} />
        </>
    );
}

function Picture({ bytes }: { bytes: Uint8Array<ArrayBuffer> }): ReactNode {
    const address = useMemo(() => URL.createObjectURL(new Blob([bytes], { type: pictureType(bytes) })), [bytes]);
    const [size, setSize] = useState("");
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
    const model = useMemo(() => {
        const rows = new GridModel(hexRows(bytes));
        rows.widest = 600;
        rows.setRowCount(hexRowCount(bytes), true);
        return rows;
    }, [bytes]);
    return (
        <div className="value-bytes">
            <Grid model={model} label="Bytes" />
        </div>
    );
}

function Shown({ value, form }: { value: Value; form: ValueForm }): ReactNode {
    if (typeof value === "string") {
        return <Text text={value} form={form as "json" | "xml" | "text"} />;
    }
    switch (form) {
        case "picture":
            return <Picture bytes={value} />;
        case "hex":
            return <Bytes bytes={value} />;
        default:
            return <Text text={textIn(value)!} form={form} />;
    }
}

function sizeOf(value: Value): string {
    const count = value.length.toLocaleString("en");
    return typeof value === "string"
        ? `${count} ${value.length === 1 ? "character" : "characters"}`
        : `${count} ${value.length === 1 ? "byte" : "bytes"}`;
}

/** The whole value of the active cell, in the form that suits it. It follows the cell. */
export function ValueViewer({ model, close }: { model: GridModel; close: () => void }): ReactNode {
    useGrid(model);
    const { row, column: place } = model.selection.active;
    const column = model.columns.order[place]!;
    /** Changes when the cell or what stands in it does. */
    const shown = model.value(row, column);
    const [read, setRead] = useState<{ row: number; column: number; value?: Value | null; problem?: string }>();
    const [wanted, setWanted] = useState<ValueForm>();

    useEffect(() => {
        let isOver = false;
        const tell = (now: typeof read): void => {
            if (!isOver) {
                clearTimeout(timer);
                setRead(now);
            }
        };
        // The value before stays for a moment, so that nothing flickers while the keys go from cell to cell.
        const timer = setTimeout(tell, patience, undefined);
        if (row < model.rowCount) {
            model.wholeValue(row, column).then(
                (value) => tell({ row, column, value: value as Value | null }),
                (error: unknown) => tell({ row, column, problem: reasonOf(error) }),
            );
        }
        return () => {
            isOver = true;
            clearTimeout(timer);
        };
    }, [model, row, column, shown]);

    const { value, problem } = read ?? {};
    const { name, type, kind } = model.source.columns[read?.column ?? column]!;
    const group = useId();
    const forms = useMemo(() => (value ? formsOf(value, kind) : []), [value, kind]);
    const form = forms.find((form) => form === wanted) ?? forms[0];
    return (
        <section className="value-viewer" aria-label={`Value of ${name}`} data-region="panel">
            <header className="panel-head">
                <h2>{name}</h2>
                <small>
                    {[type, `row ${((read?.row ?? row) + 1).toLocaleString("en")}`, value && sizeOf(value)].filter(Boolean).join(", ")}
                </small>
                <span className="push" />
                {looksLikePlan(value) && (
                    <IconButton icon="plan" label="Show as an execution plan" onClick={() => void openPlanValue(async () => value)} />
                )}
                {forms.length > 1 && (
                    <span className="segments" role="radiogroup" aria-label="Shown as">
                        {forms.map((each) => (
                            <label key={each}>
                                <input type="radio" name={group} checked={each === form} onChange={() => setWanted(each)} />
                                {names[each]}
                            </label>
                        ))}
                    </span>
                )}
                <IconButton icon="close" label="Close (Alt+Enter)" onClick={close} />
            </header>
            {read === undefined && <Waiting>Reading the value</Waiting>}
            {problem !== undefined && <p className="value-note failed">{problem}</p>}
            {value === null && <p className="value-note null">NULL</p>}
            {value === "" && <p className="value-note muted">An empty text</p>}
            {value && form && <Shown value={value} form={form} />}
        </section>
    );
}
