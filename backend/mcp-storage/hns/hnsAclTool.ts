/*
 * Registers two tools for the access lists of a Data Lake: one reads a list, the other sets and
 * removes entries. Both send their requests through an area client and wrap them in `readStorage`
 * or `changeStorage`, so the gate is passed before the lake is asked. A change starts with a read,
 * whose result is merged with the given entries into the wanted list. After the user's answer,
 * either that one list is saved or the entries go out as steps for everything below a folder.
 */
import { z } from "zod";
import { createAreaClient } from "../../areaClient.ts";
import { entryKey, type AclEntry } from "../../azure-storage/hns/accessList.ts";
import type { AclStep } from "../../azure-storage/hns/dataLakePort.ts";
import { S8_CHANNELS, type LakeRequests } from "../../azure-storage/hns/requests.ts";
import { isFolder } from "../../azure-storage/storageItems.ts";
import { counted } from "../../counted.ts";
import { asLine, asName } from "../../mcp-server/assistantGate.ts";
import { dataNotice, type ToolTable } from "../../mcp-server/toolTable.ts";
import { accountInput, changeStorage, readStorage, type StorageToolSurroundings } from "../storageAccess.ts";

/**
 * Identifies an entry without saying what it allows. `remove` takes just these fields and `set`
 * adds the rights, so items of both can be passed to `entryKey` and compared with the entries that
 * were read.
 */
const subjectInput = {
    isDefault: z.boolean().default(false).describe("The defaults for new files and folders"),
    subject: z.enum(["user", "group", "mask", "other"]),
    id: z
        .string()
        .default("")
        .describe("The object id in Microsoft Entra; leave it out for the owner, the owning group, the mask and others"),
};
/**
 * `path` becomes an empty string when it is left out, so the code below can put it into texts
 * without a check for undefined.
 */
const itemInput = {
    ...accountInput,
    container: z.string().min(1),
    path: z.string().default("").describe("Folders end with a slash; leave it out for the top"),
};

/**
 * Builds one line per entry, for answers and for the question. A default entry for user 42 with
 * r-x becomes "default user 42: r-x". An empty id adds nothing, not even its space, so the mask
 * gives "mask: r-x".
 */
const entryText = ({ isDefault, subject, id, rights }: AclEntry): string =>
    `${isDefault ? "default " : ""}${subject}${id && ` ${id}`}: ${rights}`;

/** Adds the tools for access control lists in Data Lakes. */
export function registerHnsAclTools(tools: ToolTable, surroundings: StorageToolSurroundings): void {
    // Both tools share this client. It is created once at registration, and each request gets the
    // `call` it belongs to.
    const lake = createAreaClient<LakeRequests>(surroundings.areas, S8_CHANNELS);

    tools.add({
        name: "read_access_list",
        title: "Read an access list",
        description: `Shows who may do what with a folder or file of a Data Lake.
Returns the owner, the owning group and all entries. storage_guide explains them. ${dataNotice}`,
        input: itemInput,
        reads: true,
        run: ({ account, container, path }, call) =>
            readStorage(surroundings, account, call, `Read access to ${container}/${path}`, async () => {
                // The text and the data of the answer come from this one result, so they can't
                // contradict each other.
                const access = await lake.readAccess(call, { account, kind: "container", name: container }, path);
                const lines = [`owner ${access.owner}`, `owning group ${access.group}`, ...access.entries.map(entryText)];
                return { text: lines.join("\n"), data: { ...access } };
            }),
    });

    tools.add({
        name: "change_access_list",
        title: "Change access lists",
        description: `Sets and removes entries in the access list of a folder or file of a Data Lake, or of all below a folder, once the user has allowed it.
Returns how many lists were changed. Other entries stay.`,
        input: {
            ...itemInput,
            set: z
                .array(z.object({ ...subjectInput, rights: z.string().regex(/^[r-][w-][x-]$/, "Write rights as r-x") }))
                .max(32)
                .default([]),
            remove: z.array(z.object(subjectInput)).max(32).default([]),
            below: z.boolean().default(false).describe("Also for everything in the folder"),
        },
        reads: false,
        destroys: true,
        async run({ account, container, path, set, remove, below }, call) {
            // Both lists default to empty, so a call without entries passes the schema and has to
            // be stopped here, before anything is read or the user is asked.
            if (set.length + remove.length === 0) {
                throw new Error("Nothing would change: give entries to set or to remove.");
            }
            // This is checked ahead of the question too, so that the user isn't asked about a
            // change that can't be carried out.
            if (below && !isFolder(path)) {
                throw new Error(`${path} isn't a folder, so there is nothing below it. Folders end with a slash.`);
            }
            const holder = { account, kind: "container", name: container } as const;
            // For a single list, this is the state that the change builds on, and it is handed to
            // `saveAccess` together with the wanted one. With `below`, the result isn't used for
            // the steps, but a read that fails still ends the call before the user is asked.
            const read = await readStorage(surroundings, account, call, `Read access to ${container}/${path}`, () =>
                lake.readAccess(call, holder, path),
            );
            // Holds the keys of all entries that must not be taken over as they were, whether they
            // get new rights or go away.
            const changed = new Set([...set, ...remove].map(entryKey));
            // Replacing means dropping the old entry and appending the new one. If the list has
            // user A with r-- and the mask with r-x, setting A to rwx gives the mask, then A with
            // rwx. An entry that is in both `set` and `remove` ends up set, since `set` is added
            // last.
            const wanted = { ...read, entries: [...read.entries.filter((entry) => !changed.has(entryKey(entry))), ...set] };
            // Each part becomes a line by itself before the lines are joined, so the breaks
            // between them come from here alone. Removed entries have no rights to show: they are
            // given empty ones, and the ": " that `entryText` then leaves at the end is cut off.
            const change = {
                title: `Let the assistant change who may use ${asName(path || container)}?`,
                button: "Change access",
                destroys: below,
                shown: [
                    `${container}/${path}${below ? " and everything in it" : ""}`,
                    ...set.map((entry) => `set ${entryText(entry)}`),
                    ...remove.map((entry) => `remove ${entryText({ ...entry, rights: "" }).replace(/: $/, "")}`),
                ]
                    .map(asLine)
                    .join("\n"),
            };
            return changeStorage(surroundings, account, call, change, async () => {
                if (!below) {
                    await lake.saveAccess(call, holder, path, read, wanted);
                    return { text: "The list is changed.", data: { changed: 1 } };
                }
                // Removing comes before updating, in the same order as in the single list. Removed
                // entries come without rights, so they are filled with "---" to have the same
                // shape as the others. A step without entries is left out: with only `set` given,
                // just the update is sent.
                const steps: AclStep[] = [
                    { mode: "remove" as const, entries: remove.map((entry) => ({ ...entry, rights: "---" })) },
                    { mode: "update" as const, entries: set },
                ].filter(({ entries }) => entries.length > 0);
                const {
                    changed: lists,
                    failed,
                    failures,
                } = await lake.changeBelow(
                    {
                        signal: call.signal,
                        // No total is passed, only the number of lists changed so far.
                        send: (progress) => call.progress(progress.changed, undefined, `${counted(progress.changed, "list")} changed`),
                    },
                    { holder, folder: path, steps },
                );
                // A partial failure is reported as an error, but one that still tells how many
                // lists were changed. At most ten failures are spelled out: with 12, the first
                // line says 12 and ten lines with reasons follow.
                if (failed > 0) {
                    const why = failures.slice(0, 10).map((failure) => `${failure.path}: ${failure.message}`);
                    throw new Error([`${counted(lists, "list")} changed, ${failed} failed.`, ...why].join("\n"));
                }
                return { text: `${counted(lists, "list")} changed.`, data: { changed: lists } };
            });
        },
    });
}
