/*
 * Lists a file's contents as table rows with time, kind, size, tier and state. Selecting, opening,
 * the context menu and deleting are left to the callbacks in the props, which go on to the table
 * unchanged. Only the column for the time is made anew on each rendering, as its precision depends
 * on all rows together.
 */
import type { MouseEvent, ReactNode } from "react";
import type { FileContent } from "../../../backend/azure-storage/history/historyPort.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { ListTable, type ListColumn } from "../../pieces/ListTable.tsx";
import { shownMoment } from "../moments.ts";
import { goneText, kindOf, kindWords } from "./contentWords.ts";

function State({ content: { isCurrent, deleted, comingTier } }: { content: FileContent }): ReactNode {
    // Deletion comes first: a deleted content shows neither "Current" nor a coming tier.
    if (deleted) {
        const gone = goneText(deleted);
        return gone === undefined ? (
            "Deleted"
        ) : (
            <>
                Deleted, <small className="muted">{gone}</small>
            </>
        );
    }
    // The filter drops the parts that don't apply. A current content on its way to Cool gives
    // "Current, on its way to Cool", and an older one without a tier change gives no text.
    return [isCurrent && "Current", comingTier !== undefined && `on its way to ${comingTier}`].filter(Boolean).join(", ");
}

const columns: ListColumn<FileContent>[] = [
    {
        title: "What",
        show: (content) => (kindOf(content) === "file" ? <b className="content-file">{kindWords.file}</b> : kindWords[kindOf(content)]),
    },
    { title: "Size", is: "number", show: ({ size }) => sizeText(size) },
    { title: "Tier", show: ({ tier }) => tier },
    { title: "State", is: "fills", show: (content) => <State content={content} /> },
];

interface Props {
    contents: readonly FileContent[];
    /** The index of the selected content, or -1. */
    chosen: number;
    choose: (content: FileContent) => void;
    open: (content: FileContent) => void;
    offer: (event: MouseEvent, content: FileContent) => void;
    remove: (content: FileContent) => void;
}

const minute = 60_000;

/** Lists the file with its versions and snapshots, including deleted ones. */
export function ContentTable({ contents, ...given }: Props): ReactNode {
    // Two contents from the same minute would look alike, so then all rows show seconds. Times of
    // 60,000 and 119,999 ms both fall into minute 1: the set has one entry for two rows, and 1 < 2
    // turns the seconds on. An empty list gives 0 < 0, so none.
    const hasSeconds = new Set(contents.map(({ written }) => Math.floor(written / minute))).size < contents.length;
    const written: ListColumn<FileContent> = { title: "Written", show: (content) => shownMoment(content.written, hasSeconds) };
    return <ListTable label="Versions, snapshots and deleted items" columns={[written, ...columns]} rows={contents} {...given} isFirst />;
}
