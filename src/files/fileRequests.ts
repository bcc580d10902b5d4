import { FILE_CHANNELS, type FileRequests } from "../../backend/files/requests.ts";
import { backend } from "../backend/index.ts";

export const fileRequests = backend.client<FileRequests>(FILE_CHANNELS);

/** Longer names don't fit on most disks, which count bytes. This leaves room for a number and an extension. */
const longestName = 200;

/** Files in the downloads folder that are being written. They only appear there when they are complete. */
const unfinished = new Set<string>();

/** Passes an unused path in the user's downloads folder to `write`. Until that settles, no other download gets the same path. */
export async function writeDownload(name: string, extension: string, write: (file: string) => Promise<void>): Promise<void> {
    const allowed = name.replaceAll(/[<>:"/\\|?*\p{Cc}]+/gu, " ").trim();
    const { read } = new TextEncoder().encodeInto(allowed.slice(0, 100), new Uint8Array(longestName));
    const downloads = await fileRequests.look("~/Downloads");
    const wanted = `${downloads?.kind === "folder" ? "~/Downloads" : "~"}/${allowed.slice(0, read) || "Result"}.${extension}`;
    let file: string;
    do {
        file = await fileRequests.freePath(wanted, [...unfinished]);
    } while (unfinished.has(file));
    unfinished.add(file);
    try {
        await write(file);
    } finally {
        unfinished.delete(file);
    }
}
