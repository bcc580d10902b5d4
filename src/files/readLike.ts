import type { TextFile, TextFormat } from "../../backend/files/requests.ts";
import { fileRequests } from "./fileRequests.ts";

/** Reads a text that used to be in Windows-1252, or is called by a script that is. Another program may have converted it to UTF-8. */
export async function readLike(path: string, before: TextFormat | undefined): Promise<TextFile> {
    if (before?.encoding !== "windows-1252") {
        return fileRequests.readText(path);
    }
    try {
        const found = await fileRequests.readText(path);
        // A plain ASCII text is valid in both encodings.
        const isBoth = found.format.encoding === "utf-8" && !found.format.hasMark && /^[\0-\x7f]*$/.test(found.text);
        return isBoth ? { ...found, format: { ...found.format, encoding: before.encoding } } : found;
    } catch (error) {
        if ((error as { kind?: string }).kind !== "encoding") {
            throw error;
        }
        return fileRequests.readText(path, "windows-1252");
    }
}
