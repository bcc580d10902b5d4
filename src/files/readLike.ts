import type { TextFile, TextFormat } from "../../backend/files/requests.ts";
import { fileRequests } from "./fileRequests.ts";

/** Reads a text that was in Windows-1252 before, or is called by one that is. Another program may have made UTF-8 of it. */
export async function readLike(path: string, before: TextFormat | undefined): Promise<TextFile> {
    if (before?.encoding !== "windows-1252") {
        return fileRequests.readText(path);
    }
    try {
        const found = await fileRequests.readText(path);
        // Without a letter of its own it is both.
        const isBoth = found.format.encoding === "utf-8" && !found.format.hasMark && /^[\0-\x7f]*$/.test(found.text);
        return isBoth ? { ...found, format: { ...found.format, encoding: before.encoding } } : found;
    } catch (error) {
        if ((error as { kind?: string }).kind !== "encoding") {
            throw error;
        }
        return fileRequests.readText(path, "windows-1252");
    }
}
