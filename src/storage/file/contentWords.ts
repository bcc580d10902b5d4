import type { FileContent } from "../../../backend/azure-storage/history/historyPort.ts";
import { counted, shownClock } from "../../pieces/shownTimes.ts";
import { dayInWords } from "../moments.ts";

const dayLength = 24 * 60 * 60 * 1000;

export type ContentKind = "file" | "version" | "snapshot";

export const kindOf = ({ isCurrent, version, snapshot }: FileContent): ContentKind =>
    snapshot !== undefined ? "snapshot" : version === undefined || isCurrent ? "file" : "version";

export const kindWords: Record<ContentKind, string> = { file: "The file", version: "Version", snapshot: "Snapshot" };

/** "Version of 22 December" */
export const dayName = (content: FileContent): string =>
    kindOf(content) === "file" ? "The file" : `${kindWords[kindOf(content)]} of ${dayInWords(content.written)}`;

/** "Version of 22 December, 08:02" */
export const contentName = (content: FileContent): string =>
    kindOf(content) === "file" ? dayName(content) : `${dayName(content)}, ${shownClock(content.written)}`;

/** When a deleted content will be permanently removed. */
export const goneText = ({ daysLeft }: NonNullable<FileContent["deleted"]>): string | undefined =>
    daysLeft === undefined ? undefined : `gone on ${dayInWords(Date.now() + daysLeft * dayLength)}`;

/** A summary of the list for the tab's status bar. */
export function countText(contents: readonly FileContent[]): string {
    const count = (kind: ContentKind): number => contents.filter((content) => kindOf(content) === kind).length;
    const parts: [ContentKind, string][] = [
        ["file", "file"],
        ["version", "version"],
        ["snapshot", "snapshot"],
    ];
    return parts
        .filter(([kind]) => count(kind) > 0)
        .map(([kind, word]) => counted(count(kind), word))
        .join(", ");
}

/** If there are more, the rest are only counted. */
const mostNamed = 3;

/** "the version of 3 May, the snapshot of 1 May and 4 others" */
export function listed(names: readonly string[]): string {
    const named = names.slice(0, names.length > mostNamed + 1 ? mostNamed : names.length);
    const rest = names.length - named.length;
    const parts = rest > 0 ? [...named, `${rest} others`] : named;
    return parts.length < 2 ? parts.join("") : `${parts.slice(0, -1).join(", ")} and ${parts.at(-1)}`;
}
