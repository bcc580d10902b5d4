/*
 * Reads the beginning of one content of a file and shows it in a chosen form, or compares it as
 * text with the file's current content. The reading hook turns a request into either bytes or a
 * problem, and the component uses it twice: for the selected content, and for the current one once
 * a comparison is asked for. The bytes decide which forms are offered, and the forms decide
 * whether a comparison is possible. A read belongs to one effect run, so moving to another content
 * cancels it and ignores its late result.
 */
import { Suspense, useEffect, useMemo, useState, type ReactNode } from "react";
import type { FileContent } from "../../../backend/azure-storage/history/historyPort.ts";
import { nameOf } from "../../../backend/azure-storage/storageItems.ts";
import { TextComparison } from "../../editor/texts.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { FormChoice, ShownValue, Waiting } from "../../grid/viewer/ShownValue.tsx";
import { formsOf, pictureType, textIn, type ValueForm } from "../../grid/viewer/valueForms.ts";
import type { FilePlace } from "./contentActions.ts";
import { contentKey, historyRequests } from "./fileContents.ts";

/** The most that is read of a file to show its content (bytes). */
const most = 4 << 20;
/** Shorter waits aren't shown (ms). */
const patience = 200;
/**
 * In UTF-8 this byte never occurs inside a longer character, so a cut right after it can't split
 * one.
 */
const lineEnd = 10;

/** Removes an incomplete last line from truncated text. */
function wholeLines(bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
    // Without a line end, lastIndexOf gives -1, the sum is 0, and the whole text stays instead of
    // nothing. For the bytes of "ab", a line end and "cd", the index is 2, so the first 3 bytes
    // stay. Pictures are left alone because this byte has no such meaning in them. The result is a
    // view of the same buffer, not a copy.
    return pictureType(bytes) === undefined ? bytes.subarray(0, bytes.lastIndexOf(lineEnd) + 1 || bytes.length) : bytes;
}

/**
 * The outcome of a finished read: either `bytes` or `problem` is set. While nothing has arrived,
 * the hook returns undefined instead of a `Read`.
 */
interface Read {
    key: string;
    bytes?: Uint8Array<ArrayBuffer>;
    problem?: string;
}

/** Reads the beginning of the content, if there is any. */
function useBeginning({ holder, path }: FilePlace, content: FileContent | undefined): Read | undefined {
    // The etag is part of the key, so a content that was overwritten in place is read again
    // although it is still the same row.
    const key = content && `${contentKey(content)} ${content.etag}`;
    const [read, setRead] = useState<Read>();
    useEffect(() => {
        if (!content || key === undefined) {
            return undefined;
        }
        // The current content is requested with neither version nor snapshot; these two only
        // identify the older ones.
        const { version, snapshot, isCurrent, size } = content;
        // The previous content stays for a moment, to avoid flicker while the user moves from row to row.
        const timer = setTimeout(setRead, patience, undefined);
        const reading = historyRequests.read(holder, path, isCurrent ? {} : { version, snapshot }, most);
        // Set by the cleanup. A result or an error that still arrives afterwards must not replace
        // what the next run has read.
        let isOver = false;
        const take = (now: Read): void => {
            if (!isOver) {
                // Without this, the delayed reset would wipe a result that arrived in less than
                // 200 ms.
                clearTimeout(timer);
                setRead(now);
            }
        };
        // Only a truncated text loses its last line. A file that was read completely keeps it,
        // even if no line end follows.
        const whole = (bytes: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> => (size > most ? wholeLines(bytes) : bytes);
        reading.then(
            (bytes) => take({ key, bytes: whole(bytes as Uint8Array<ArrayBuffer>) }),
            (error: Error) => take({ key, problem: error.message }),
        );
        return () => {
            isOver = true;
            clearTimeout(timer);
            reading.cancel();
        };
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key stands for the content
    }, [holder.account, holder.name, path, key]);
    // The effect returns early when there is no content and leaves the last read in the state, so
    // it is hidden here.
    return content && read;
}

interface Props {
    place: FilePlace;
    content: FileContent;
    /** The file's current content, for comparison. */
    present: FileContent | undefined;
}

/** Shows the selected content in a suitable form, or how the current file differs from it. */
export function ContentReader({ place, content, present }: Props): ReactNode {
    const { size } = content;
    // Holds the wish, not the form in use. If another content doesn't offer the wanted form, its
    // first form is shown, and the wish applies again as soon as a content offers it.
    const [wanted, setWanted] = useState<ValueForm>();
    const [isCompared, setCompared] = useState(false);
    const read = useBeginning(place, content);
    const bytes = read?.bytes;
    // An empty content has no forms, so only the note about it appears.
    const forms = useMemo(() => (bytes && bytes.length > 0 ? formsOf(bytes, "binary") : []), [bytes]);
    const form = forms.find((one) => one === wanted) ?? forms[0];
    // Both contents must have been read completely, because a cut-off text would show differences
    // that don't exist. With 3 MiB and 5 MiB the larger size exceeds the 4 MiB limit, so no
    // comparison is offered. The current content isn't compared with itself either.
    const canCompare = present !== undefined && present !== content && forms.includes("text") && Math.max(size, present.size) <= most;
    // Hooks can't be called conditionally, so undefined keeps the second read from starting. The
    // tick itself survives while a comparison isn't possible.
    const other = useBeginning(place, canCompare && isCompared ? present : undefined);
    const [before, after] = useMemo(() => [bytes && textIn(bytes), other?.bytes && textIn(other.bytes)], [bytes, other]);
    const comparison = canCompare && isCompared;
    return (
        <div className="content-reader">
            {!read && <Waiting>Reading it</Waiting>}
            {read?.problem !== undefined && <p className="value-note failed">{read.problem}</p>}
            {bytes?.length === 0 && <p className="value-note muted">It is empty.</p>}
            {(forms.length > 1 || size > most) && (
                <p className="content-forms">
                    {!comparison && <FormChoice forms={forms} form={form} choose={setWanted} />}
                    {canCompare && (
                        <label className="check">
                            <input type="checkbox" checked={isCompared} onChange={({ target }) => setCompared(target.checked)} />
                            Compare with the current content
                        </label>
                    )}
                    {size > most && bytes && `The first ${sizeText(bytes.length)} of ${sizeText(size)}`}
                </p>
            )}
            {comparison ? (
                <>
                    {other?.problem !== undefined && <p className="value-note failed">{other.problem}</p>}
                    {other?.bytes && after === undefined && <p className="value-note muted">The file's current content isn't text.</p>}
                    {before !== undefined && before === after && (
                        <p className="value-note muted">The file's current content is the same.</p>
                    )}
                    {before !== undefined && after !== undefined && before !== after && (
                        <Suspense>
                            <TextComparison before={before} after={after} language="text" label={nameOf(place.path)} />
                        </Suspense>
                    )}
                </>
            ) : (
                bytes && form && <ShownValue value={bytes} form={form} />
            )}
        </div>
    );
}
