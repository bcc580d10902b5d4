import { useEffect, useMemo, useState, type ReactNode } from "react";
import type { FileContent } from "../../backend/azure-storage/history/historyPort.ts";
import { sizeText } from "../files/fileFacts.ts";
import { FormChoice, ShownValue, Waiting } from "../grid/viewer/ShownValue.tsx";
import { formsOf, pictureType, type ValueForm } from "../grid/viewer/valueForms.ts";
import type { FilePlace } from "./contentActions.ts";
import { contentKey, historyRequests } from "./fileContents.ts";

/** More of a file isn't read to be looked at (bytes). */
const most = 4 << 20;
/** A shorter wait is not worth a sign (ms). */
const patience = 200;
const lineEnd = 10;

/** A text that is cut somewhere ends with its last whole line. */
function wholeLines(bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
    return pictureType(bytes) === undefined ? bytes.subarray(0, bytes.lastIndexOf(lineEnd) + 1 || bytes.length) : bytes;
}

interface Read {
    key: string;
    bytes?: Uint8Array<ArrayBuffer>;
    problem?: string;
}

/** What the chosen content holds, in the form that suits it. */
export function ContentReader({ place: { holder, path }, content }: { place: FilePlace; content: FileContent }): ReactNode {
    const { version, snapshot, isCurrent, size, etag } = content;
    const key = `${contentKey(content)} ${etag}`;
    const [read, setRead] = useState<Read>();
    const [wanted, setWanted] = useState<ValueForm>();
    useEffect(() => {
        // The one before stays for a moment, so that nothing flickers while the keys go from row to row.
        const timer = setTimeout(setRead, patience, undefined);
        const reading = historyRequests.read(holder, path, isCurrent ? {} : { version, snapshot }, most);
        let isOver = false;
        const take = (now: Read): void => {
            if (!isOver) {
                clearTimeout(timer);
                setRead(now);
            }
        };
        reading.then(
            (bytes) =>
                take({ key, bytes: size > most ? wholeLines(bytes as Uint8Array<ArrayBuffer>) : (bytes as Uint8Array<ArrayBuffer>) }),
            (error: Error) => take({ key, problem: error.message }),
        );
        return () => {
            isOver = true;
            clearTimeout(timer);
            reading.cancel();
        };
        // The key stands for the content.
    }, [holder.account, holder.name, path, key]);
    const bytes = read?.bytes;
    const forms = useMemo(() => (bytes && bytes.length > 0 ? formsOf(bytes, "binary") : []), [bytes]);
    const form = forms.find((one) => one === wanted) ?? forms[0];
    return (
        <div className="content-reader">
            {!read && <Waiting>Reading it</Waiting>}
            {read?.problem !== undefined && <p className="value-note failed">{read.problem}</p>}
            {bytes?.length === 0 && <p className="value-note muted">It is empty.</p>}
            {(forms.length > 1 || size > most) && (
                <p className="content-forms">
                    <FormChoice forms={forms} form={form} choose={setWanted} />
                    {size > most && bytes && `The first ${sizeText(bytes.length)} of ${sizeText(size)}`}
                </p>
            )}
            {bytes && form && <ShownValue value={bytes} form={form} />}
        </div>
    );
}
