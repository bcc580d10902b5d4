/*
 * Registers tools that create and delete containers, list the versions and snapshots of a blob,
 * and restore one of them. Requests about containers go to the folders client, those for the list
 * to the history client, and restoring is handed to `runPromoteTool`. The list arrives in parts
 * and is cut into pages by `takePage`. Its version and snapshot names are what the restoring tool
 * takes as input.
 */
import { z } from "zod";
import { createAreaClient } from "../../areaClient.ts";
import type { FileContent } from "../../azure-storage/history/historyPort.ts";
import { AP_HISTORY_CHANNELS, type HistoryRequests } from "../../azure-storage/history/requests.ts";
import { counted } from "../../counted.ts";
import { asName } from "../../mcp-server/assistantGate.ts";
import { dataNotice, type ToolTable } from "../../mcp-server/toolTable.ts";
import { runPromoteTool } from "../history/storagePromoteTool.ts";
import {
    accountInput,
    changeStorage,
    foldersOf,
    moreText,
    readStorage,
    skipInput,
    takePage,
    type StorageToolSurroundings,
} from "../storageAccess.ts";

/**
 * The size of a page of versions. `takePage` waits for one more than this, if there is one, to
 * know whether another page follows.
 */
const contentsAtOnce = 100;

/**
 * Names are at least one character long, so an empty one never reaches the clients. `blobInput`
 * builds on this and asks the same of the path.
 */
const containerInput = { ...accountInput, container: z.string().min(1) };
const blobInput = { ...containerInput, path: z.string().min(1).describe("The full path of the blob") };

/** Adds the tools for containers themselves and for earlier versions of blobs. */
export function registerS2StorageTools(tools: ToolTable, surroundings: StorageToolSurroundings): void {
    // Two clients over the same areas: this one for whole containers, the next for what a single
    // blob has been.
    const folders = foldersOf(surroundings);
    const history = createAreaClient<HistoryRequests>(surroundings.areas, AP_HISTORY_CHANNELS);

    tools.add({
        name: "create_storage_container",
        title: "Create a container",
        description: `Creates a container for blobs, once the user has allowed it.
Returns its name. Nobody can read it without signing in.`,
        input: containerInput,
        reads: false,
        run: ({ account, container }, call) => {
            // Neither `destroys` nor `text` is set: nothing is lost by creating a container, and
            // the question has no contents to keep out of the record.
            const change = {
                title: `Let the assistant create a container?`,
                button: "Create it",
                shown: `Create the container ${asName(container)}`,
            };
            return changeStorage(surroundings, account, call, change, async () => {
                await folders.createContainer(call, account, container);
                return { text: `${container} has been created.`, data: { container } };
            });
        },
    });

    tools.add({
        name: "delete_storage_container",
        title: "Delete a container",
        description: `Deletes a container with all its blobs, once the user has allowed it.
Returns how many blobs it had.`,
        input: containerInput,
        reads: false,
        destroys: true,
        async run({ account, container }, call) {
            // `as const` keeps `kind` as the literal "container". Without it, the type would widen
            // to string and no longer fit a holder.
            const holder = { account, kind: "container", name: container } as const;
            // The count has to come before the question, which names it, and before the deletion,
            // after which there is nothing left to count. The answer reuses it, so blobs that are
            // added while the user decides are missing from the number.
            const { files } = await readStorage(surroundings, account, call, `Count ${container}`, () => folders.count(call, holder, [""]));
            const change = {
                title: `Let the assistant delete ${asName(container)} with ${counted(files, "file")}?`,
                button: `Delete ${container}`,
                destroys: true,
                shown: `Delete the container ${asName(container)} and all that is in it`,
            };
            return changeStorage(surroundings, account, call, change, async () => {
                await folders.removeContainer(call, account, container);
                return { text: `${container} is deleted with ${counted(files, "file")}.`, data: { container, files } };
            });
        },
    });

    tools.add({
        name: "list_blob_versions",
        title: "List a blob's versions",
        description: `Lists the versions and snapshots that the service has kept of a blob, including deleted ones.
Returns each one's name for restore_blob_version, with its time and size. ${dataNotice}`,
        input: { ...blobInput, ...skipInput },
        reads: true,
        run: ({ account, container, path, skip }, call) =>
            readStorage(surroundings, account, call, `List versions of ${path}`, async () => {
                const holder = { account, kind: "container", name: container } as const;
                // The list gets `part` instead of `call`: its signal also ends once the page is
                // full, so a blob with thousands of versions isn't read to the end for the first
                // page.
                const page = await takePage<FileContent>(call, skip, contentsAtOnce, (part) => history.list(part, holder, path));
                // `deleted` is reduced to whether it is there at all, so any value other than
                // undefined counts as deleted. The times become ISO strings, which read the same
                // in the text and in the data.
                const versions = page.items.map(({ version, snapshot, isCurrent, written, size, deleted }) => ({
                    version,
                    snapshot,
                    isCurrent,
                    written: new Date(written).toISOString(),
                    size,
                    isDeleted: deleted !== undefined,
                }));
                // A snapshot's name goes before a version's if an item has both, and an item with
                // neither is called "its content". The last two parts are false when they don't
                // apply, and the filter drops them. A deleted version v1 of 5 bytes gives "version
                // v1, written …, 5 bytes, deleted".
                const lines = versions.map(({ version, snapshot, isCurrent, written, size, isDeleted }) =>
                    [
                        snapshot !== undefined ? `snapshot ${snapshot}` : version !== undefined ? `version ${version}` : "its content",
                        `written ${written}`,
                        counted(size, "byte"),
                        isCurrent && "what it holds now",
                        isDeleted && "deleted",
                    ]
                        .filter(Boolean)
                        .join(", "),
                );
                // `moreText` adds a line only if there is a next page or the page is empty.
                return { text: [...lines, ...moreText(page, skip)].join("\n"), data: { versions, hasMore: page.hasMore } };
            }),
    });

    tools.add({
        name: "restore_blob_version",
        title: "Restore an older version",
        description: `Restores one of a blob's versions or snapshots, once the user has allowed it.
Returns the blob's path. Its previous content is kept.`,
        input: {
            ...blobInput,
            version: z.string().optional().describe("As returned by list_blob_versions; either this or a snapshot"),
            snapshot: z.string().optional(),
        },
        reads: false,
        // Both names are optional in the schema, so a call with neither or with both gets through
        // to `runPromoteTool`, which receives the input unchanged.
        run: (given, call) => runPromoteTool(surroundings, given, call),
    });
}
