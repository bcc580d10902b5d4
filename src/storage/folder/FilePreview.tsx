import { useEffect, useState, type ReactNode } from "react";
import { nameOf, type StorageHolder, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { wasCancelled } from "../../../desktop/cancelled.ts";
import { pictureType, textIn } from "../../grid/viewer/valueForms.ts";
import { storageFolders } from "./folderLists.ts";
import type { PanelPartProps } from "./panelParts.tsx";

/** In bytes. Only the beginning of longer texts is shown. */
const textRead = 32 << 10;
const largestPicture = 10 << 20;
/** Prevents reading every file while the user moves through the list with the keyboard (ms). */
const pause = 250;

/** Whether there is a preview that can be read quickly. */
export const hasPreview = ([file, ...others]: readonly StorageItem[]): boolean =>
    file?.kind === "file" && others.length === 0 && (file.size ?? 0) > 0 && file.tier !== "Archive" && !file.comingTier;

interface Seen {
    text?: string;
    /** The URL of a picture. */
    picture?: string;
    note?: string;
}

/** Removes an incomplete character from the end of truncated text. */
const wholeLetters = (bytes: Uint8Array): Uint8Array => bytes.subarray(0, bytes.findLastIndex((byte) => byte < 128) + 1);

/** Reads as little as possible. `track` gets each request, so that it can be cancelled. */
async function look(holder: StorageHolder, file: StorageItem, track: (reading: { cancel(): void }) => void): Promise<Seen> {
    const size = file.size!;
    const read = (most: number): Promise<Uint8Array> => {
        const reading = storageFolders.readStart(holder, file, most);
        track(reading);
        return reading;
    };
    const start = await read(textRead);
    const type = pictureType(start);
    if (type !== undefined) {
        if (size > largestPicture) {
            return { note: "The picture is too large to be shown here." };
        }
        const bytes = size > start.length ? await read(size) : start;
        return { picture: URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type })) };
    }
    const text = textIn(size > start.length ? wholeLetters(start) : start);
    return text
        ? { text, note: size > start.length ? "Only its beginning is shown." : undefined }
        : { note: "It is neither a text nor a picture." };
}

/** Shows a small text or picture once the selection has stopped changing. */
export function FilePreview({ holder, items }: PanelPartProps): ReactNode {
    const file = items[0]!;
    const key = JSON.stringify([holder, file.path, file.etag]);
    const [{ of, seen }, setSeen] = useState<{ of?: string; seen?: Seen }>({});
    useEffect(() => {
        let reading: { cancel(): void } | undefined;
        let isOver = false;
        let picture: string | undefined;
        const show = async (): Promise<void> => {
            let next: Seen;
            try {
                next = await look(holder, file, (now) => (reading = now));
            } catch (error) {
                next = wasCancelled(error) ? {} : { note: (error as Error).message };
            }
            picture = next.picture;
            if (isOver && picture) {
                URL.revokeObjectURL(picture);
            } else if (!isOver) {
                setSeen({ of: key, seen: next });
            }
        };
        const timer = setTimeout(() => void show(), pause);
        return () => {
            isOver = true;
            clearTimeout(timer);
            reading?.cancel();
            if (picture) {
                URL.revokeObjectURL(picture);
            }
        };
        // The key names holder and file.
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the key stands for both
    }, [key]);
    const { text, picture, note } = (of === key && seen) || {};
    return (
        <figure className="file-preview" aria-label={`Preview of ${nameOf(file.path)}`}>
            {text !== undefined && <pre>{text}</pre>}
            {picture !== undefined && <img src={picture} alt={nameOf(file.path)} />}
            {note !== undefined && <figcaption>{note}</figcaption>}
        </figure>
    );
}
