import { FILE_CHANNELS, type FileRequests } from "../../backend/files/requests.ts";
import { backend } from "../backend/index.ts";

export const fileRequests = backend.client<FileRequests>(FILE_CHANNELS);

/** Returns an unused path in the user's downloads folder. */
export async function downloadPath(name: string, extension: string): Promise<string> {
    const plain =
        name
            .replaceAll(/[<>:"/\\|?*\p{Cc}]+/gu, " ")
            .trim()
            .slice(0, 100) || "Result";
    const downloads = await fileRequests.look("~/Downloads");
    return fileRequests.freePath(`${downloads?.kind === "folder" ? "~/Downloads" : "~"}/${plain}.${extension}`);
}
