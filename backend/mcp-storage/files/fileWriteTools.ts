/*
 * Deletes files from storage and uploads local ones, each after a question that spells out what is
 * affected. Both check their paths first and throw on an unsuitable one before the user is asked
 * about the change. Deleting also reads the storage beforehand, to find the files and count them.
 * The work itself is an order to the transfers, started from the callback that changeStorage
 * receives.
 */
import { isAbsolute } from "node:path";
import type { StorageHolder, StorageItem } from "../../azure-storage/storageItems.ts";
import { isFolder } from "../../azure-storage/storageItems.ts";
import { counted } from "../../counted.ts";
import { asLine, asName } from "../../mcp-server/assistantGate.ts";
import type { ToolAnswer, ToolCall } from "../../mcp-server/toolTable.ts";
import { changeStorage, foldersOf, readStorage, type StorageToolSurroundings } from "../storageAccess.ts";

interface Upload extends StorageHolder {
    /** Complete paths on this computer. */
    files: string[];
    /**
     * Ends with a slash, or is empty for the top of the container or share.
     */
    folder: string;
    replace: boolean;
}

interface Delete extends StorageHolder {
    /**
     * A path with a slash at its end is a folder with everything in it; others are single files.
     */
    paths: string[];
}

const whereOf = ({ kind, name }: StorageHolder): string => `${kind === "share" ? "file share" : "container"} ${name}`;

/** Deletes files and folders after the user has seen how much that is. */
export async function runFileDelete(
    surroundings: StorageToolSurroundings,
    { paths, ...holder }: Delete,
    call: ToolCall,
): Promise<ToolAnswer> {
    const folders = foldersOf(surroundings);
    // Taken before the first look, so that whatever changes during the counting is later than this
    // time.
    const looked = Date.now();
    const { items, amount } = await readStorage(surroundings, holder.account, call, `Count ${paths.join(", ")}`, async () => {
        const items: StorageItem[] = [];
        for (const path of paths) {
            // An empty path would mean the top, and with it everything in the container or share.
            if (path === "") {
                throw new Error(`Name files or folders. The whole ${whereOf(holder)} can't be emptied this way.`);
            }
            // Files are looked up, so a missing one stops the whole deletion. A folder is taken by
            // its name alone and isn't checked for existence here.
            const item: StorageItem | undefined = isFolder(path) ? { kind: "folder", path } : await folders.look(call, holder, path);
            if (!item) {
                throw new Error(
                    `There is no file ${path} in ${holder.name}. Folders end with a slash; list_storage_files shows what is there.`,
                );
            }
            items.push(item);
        }
        return { items, amount: await folders.count(call, holder, paths) };
    });
    // Counts the files inside folders as well: deleting one folder with 40 files asks about 40
    // files, not about one item.
    const files = counted(amount.files, "file");
    const change = {
        title: `Let the assistant delete ${files} from ${asName(holder.name)}?`,
        button: `Delete ${files}`,
        destroys: true,
        shown: [`Delete from ${whereOf(holder)}:`, ...paths].map(asLine).join("\n"),
    };
    // A file brings the etag it had when it was looked up. A folder has none, so the time is the
    // only mark of when its contents were seen.
    const order = { kind: "delete", from: holder, items: items.map(({ kind, path, etag }) => ({ kind, path, etag })), looked } as const;
    // A single path is named in the transfer; several are summed up by their number.
    return changeStorage(surroundings, holder.account, call, change, () =>
        surroundings.transfers.run(order, paths.length === 1 ? paths[0]! : counted(paths.length, "item"), holder.name, call),
    );
}

/** Uploads files from this computer. The user sees their complete paths first, since the files leave the computer. */
export async function runFileUpload(
    surroundings: StorageToolSurroundings,
    { files, folder, replace, ...holder }: Upload,
    call: ToolCall,
): Promise<ToolAnswer> {
    // Relative paths are refused because they would depend on the folder this process runs in, and
    // the user couldn't tell which file is meant. The first one found stops the upload.
    const unclear = files.find((file) => !isAbsolute(file));
    if (unclear !== undefined) {
        throw new Error(`"${unclear}" isn't a full path. Start it at the root of the disk.`);
    }
    if (!isFolder(folder)) {
        throw new Error(`"${folder}" isn't a folder: end it with a slash, or leave it empty for the top.`);
    }
    const count = counted(files.length, "item");
    const target = `${holder.name}/${folder}`;
    // The same flag decides whether the question counts as destructive, which sentence the user
    // reads and what the order does with existing files. These three have to agree.
    const change = {
        title: `Let the assistant upload ${count} into ${asName(target)}?`,
        button: `Upload ${count}`,
        destroys: replace,
        shown: [
            `Upload from this computer into ${whereOf(holder)}, folder /${folder}`,
            ...files,
            replace ? "Files with the same names will be replaced." : "Files with the same names stay as they are.",
        ]
            .map(asLine)
            .join("\n"),
    };
    const options = { ifThere: replace ? "replace" : "skip", blobType: "block", metadata: {} } as const;
    return changeStorage(surroundings, holder.account, call, change, () =>
        surroundings.transfers.run({ kind: "upload", from: files, to: holder, folder, options }, count, target, call),
    );
}
