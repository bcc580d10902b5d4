/*
 * Offers the assistant its storage tools: finding accounts, reading files and table entities, and
 * uploading, deleting or copying files. An account's id from the first tool is what the tools for
 * its contents, files and tables need. Their reads run inside `readStorage`, which gets the
 * account, the call and a short title. A copy also passes `changeStorage`, with the question that
 * the user sees, and then becomes a transfer that can outlast the call. Answers have a `text` to
 * read and `data` for programs, so a change to one usually needs the same change to the other.
 */
import { z } from "zod";
import { createAreaClient } from "../areaClient.ts";
import { STORAGE_CONTENT_CHANNELS, type StorageContentRequests } from "../azure-storage/accounts/requests.ts";
import { contentsOf } from "../azure-storage/accounts/storageAccount.ts";

import { S4_CHANNELS, type TableRequests } from "../azure-storage/tables/requests.ts";
import { isFolder, type StorageItem } from "../azure-storage/storageItems.ts";
import { counted } from "../counted.ts";
import { asLine, asName } from "../mcp-server/assistantGate.ts";
import { dataNotice, type ToolTable } from "../mcp-server/toolTable.ts";
import { COPY_USER_GUIDE_SECTION } from "./copy/copyKnowledge.ts";
import { runFileDelete, runFileUpload } from "./files/fileWriteTools.ts";
import { ADLS_USER_GUIDE_SECTION } from "./hns/hnsKnowledge.ts";
import {
    accountInput,
    accountPlace,
    changeStorage,
    foldersOf,
    holderInput,
    holderOf,
    moreText,
    readStorage,
    skipInput,
    startOf,
    takePage,
    type StorageToolSurroundings,
} from "./storageAccess.ts";

/**
 * Page size of the two listing tools. Their descriptions quote it too, so the assistant is told
 * the new number when it changes here.
 */
const atOnce = 200;
/** The most of a file's text that is returned, in bytes. */
const mostText = 32_768;
/** The most of each value in a table that is returned, in characters. */
const longestValue = 2000;

/**
 * The schema refuses an empty list, an empty path and more than 100 paths. A folder counts as one
 * path, however much it holds.
 */
const pathsInput = z
    .array(z.string().min(1))
    .min(1)
    .max(100)
    .describe("Full paths as returned by list_storage_files. Folders end with a slash");

/** Adds the tools for accounts, and for files in both containers and file shares. */
export function registerStorageTools(tools: ToolTable, surroundings: StorageToolSurroundings): void {
    const { accounts, areas } = surroundings;
    // The clients are made once, at registration, and shared by later calls. What belongs to a
    // single call, such as its signal, is therefore passed along with each request.
    const contents = createAreaClient<StorageContentRequests>(areas, STORAGE_CONTENT_CHANNELS);
    const tables = createAreaClient<TableRequests>(areas, S4_CHANNELS);
    // Containers and file shares are reached through the same object. The holder given with each
    // request says which one is meant.
    const folders = foldersOf(surroundings);

    // Has no account to hand to `readStorage`, so it does its own filtering by what the user has
    // opened.
    tools.add({
        name: "list_storage_accounts",
        title: "List storage accounts",
        description: `Lists the Azure storage accounts that the user has opened to the assistant.
Returns the id of each one, which other tools require, what it contains, and whether you may request changes.`,
        input: {},
        reads: true,
        async run() {
            // An account without `assistant` isn't open and must not appear, not even by name. Any
            // other value opens it for reading, and only "ask" also lets changes be requested.
            const open = (await accounts.state()).accounts.filter(({ assistant }) => assistant !== undefined);
            // The fields are picked one by one, so that a field added to the stored accounts
            // doesn't reach the assistant by itself.
            const data = open.map((account) => ({
                id: account.id,
                name: account.name,
                holds: contentsOf(account),
                mayAskForChanges: account.assistant === "ask",
            }));
            const lines = data.map(
                ({ id, name, holds, mayAskForChanges }) =>
                    `${id}: ${name}, ${holds.join(", ")}, ${mayAskForChanges ? "reads, asks before changes" : "reads only"}`,
            );
            // Without open accounts, the joined text is empty and therefore falsy, so the sentence
            // takes its place. `data.accounts` is then an empty list.
            const text = lines.join("\n") || "None yet. The user opens accounts to the assistant in Pelquin, in the assistant's settings.";
            return { text, data: { accounts: data } };
        },
    });

    tools.add({
        name: "list_storage_contents",
        title: "List what an account holds",
        description: `Lists the containers, file shares, queues or tables of a storage account, ${atOnce} at a time.
Returns their names. ${dataNotice}`,
        input: { ...accountInput, content: z.enum(["containers", "shares", "queues", "tables"]), ...skipInput },
        reads: true,
        run: ({ account, content, skip }, call) =>
            readStorage(surroundings, account, call, `List ${content}`, async () => {
                // `takePage` hands the request its own `part`, which has to be used here in place
                // of `call`.
                const page = await takePage<string>(call, skip, atOnce, (part) => contents.list(part, account, content));
                // The hint about further names is only in the text. In `data`, `hasMore` says the
                // same, so `names` holds nothing but names.
                return { text: [...page.items, ...moreText(page, skip)].join("\n"), data: { names: page.items, hasMore: page.hasMore } };
            }),
    });

    tools.add({
        name: "list_storage_files",
        title: "List files in storage",
        description: `Lists what is directly in a folder of a container or file share, ${atOnce} at a time.
Returns the paths with size and time; those of folders end with a slash. ${dataNotice}`,
        input: { ...holderInput, folder: z.string().default("").describe("Ends with a slash; leave it out for the top"), ...skipInput },
        reads: true,
        // Taking `folder` and `skip` out leaves in `given` just the fields that `holderOf` needs.
        run: ({ folder, skip, ...given }, call) =>
            readStorage(surroundings, given.account, call, `List ${given.name}/${folder}`, async () => {
                const page = await takePage<StorageItem>(call, skip, atOnce, (part) => folders.list(part, holderOf(given), folder, false));
                // The check for undefined has to come before the conversion: `toISOString` throws
                // for a date made from undefined. A time of 0 is still a valid date and is
                // converted.
                const files = page.items.map(({ path, size, changed, tier }) => ({
                    path,
                    size,
                    changed: changed === undefined ? undefined : new Date(changed).toISOString(),
                    tier,
                }));
                // Missing parts become false or undefined and are filtered out, so an entry with
                // only a path gives just that path. Size is compared with undefined rather than
                // tested for truth, which keeps the size of an empty file in the line.
                const lines = files.map(({ path, size, changed, tier }) =>
                    [path, size !== undefined && counted(size, "byte"), changed, tier].filter(Boolean).join(", "),
                );
                return { text: [...lines, ...moreText(page, skip)].join("\n"), data: { files, hasMore: page.hasMore } };
            }),
    });

    tools.add({
        name: "read_storage_file",
        title: "Read a file in storage",
        description: `Reads the beginning of a text file in a container or file share.
Returns ${mostText / 1024} KB at most, and says if there is more. ${dataNotice}`,
        input: { ...holderInput, path: z.string().min(1) },
        reads: true,
        run: ({ path, ...given }, call) =>
            readStorage(surroundings, given.account, call, `Read ${given.name}/${path}`, async () => {
                const holder = holderOf(given);
                // Looking first tells whether the path exists, whether it is a folder and how
                // large the file is. The size is needed below to tell whether the text is
                // complete.
                const file = await folders.look(call, holder, path);
                if (!file || file.kind === "folder") {
                    throw new Error(`There is no file ${path} in ${holder.name}. list_storage_files shows what is there.`);
                }
                // Only the start is requested, so a huge file costs no more than `mostText` bytes
                // here.
                const bytes = await folders.readStart(call, holder, file, mostText);
                // A zero byte is taken as the sign of a binary file, as ordinary UTF-8 text has
                // none. UTF-16 text with Latin letters has many and is refused too. Only the bytes
                // that were read are checked.
                if (bytes.includes(0)) {
                    throw new Error(`${path} isn't text (${file.contentType ?? "unknown type"}, ${counted(file.size ?? 0, "byte")}).`);
                }
                // A file of 100,000 bytes yields 32,768, so it is cut off. One of exactly 32,768
                // bytes is complete.
                const isCutOff = (file.size ?? 0) > bytes.length;
                // The cut can fall inside a character of several bytes. With `stream` on, the
                // decoder holds such an incomplete end back instead of turning it into a
                // replacement character. For a complete file it is off, so that a broken end does
                // show.
                const text = new TextDecoder().decode(bytes, { stream: isCutOff });
                // The note is added to `text` only. `content` stays purely what the file says.
                const note = isCutOff ? `\n\nThese are the first ${bytes.length} of ${file.size} bytes.` : "";
                return { text: text + note, data: { path, size: file.size, content: text, isCutOff } };
            }),
    });

    // `destroys` is fixed for the whole tool, while `replace` is chosen in each call, so it has to
    // cover the calls that replace files.
    tools.add({
        name: "upload_storage_files",
        title: "Upload files",
        description: `Uploads files and folders of this computer into a container or file share, once the user has allowed it.
Returns how many files have arrived, and what has failed.`,
        input: {
            ...holderInput,
            files: z.array(z.string().min(1)).min(1).max(100).describe("Full paths on this computer"),
            folder: z.string().default("").describe("The target folder: ends with a slash; leave it out for the top"),
            replace: z.boolean().default(false).describe("Whether files with the same names are replaced; otherwise they stay as they are"),
        },
        reads: false,
        destroys: true,
        run: (given, call) => runFileUpload(surroundings, given, call),
    });

    tools.add({
        name: "delete_storage_files",
        title: "Delete files in storage",
        description: `Deletes files and whole folders of a container or file share, once the user has allowed it.
Returns how many files were deleted, and what has failed.`,
        input: { ...holderInput, paths: pathsInput },
        reads: false,
        destroys: true,
        run: (given, call) => runFileDelete(surroundings, given, call),
    });

    tools.add({
        name: "copy_storage_files",
        title: "Copy files in storage",
        description: `Copies files and folders between containers, file shares and accounts, once the user has allowed it. storage_guide says more.
Returns how many files were copied, and what has failed.`,
        input: {
            from: z.object(holderInput),
            to: z.object(holderInput),
            items: z
                .array(z.object({ path: z.string().min(1), to: z.string().min(1).describe("The full path of the copy") }))
                .min(1)
                .max(100)
                .describe("Paths of folders end with a slash, on both sides"),
            replace: z.boolean().default(false).describe("Whether files with the same names are replaced; otherwise they stay as they are"),
        },
        reads: false,
        destroys: true,
        // The copy touches two accounts: `readStorage` covers the source, and `changeStorage`
        // inside it covers the target. Dropping the outer one would leave the source account
        // unchecked by it.
        run: ({ from, to, items, replace }, call) =>
            readStorage(surroundings, from.account, call, `Copy from ${from.name}`, async () => {
                // Taken before the user is asked, so the order carries the time of the request and
                // not that of the answer, which may come much later.
                const looked = Date.now();
                // Both sides have to be folders or both files: "photos/" to "backup/photos/" fits,
                // "photos/" to "backup" doesn't. One mismatch refuses the whole call before the
                // user sees a question.
                const mixed = items.find((item) => isFolder(item.path) !== isFolder(item.to));
                if (mixed) {
                    throw new Error(
                        `${mixed.path} can't be copied as ${mixed.to}: give the full path of the copy. Those of folders end with a slash, those of files don't.`,
                    );
                }
                const count = counted(items.length, "item");
                // Results come back in the order of the list, source first. Mapping loses the
                // fixed length of two in the types, hence the `!` further down.
                const [source, target] = await Promise.all([from, to].map(({ account }) => accountPlace(surroundings, account)));
                // What the user reads before deciding. Every item is listed: one that keeps its
                // path appears once, while "a.txt" copied to "b.txt" reads "a.txt as b.txt".
                // `asLine` is applied to each entry before joining, so the breaks between entries
                // come from the join. `destroys` follows `replace` here, unlike the fixed value of
                // the tool.
                const change = {
                    title: `Let the assistant copy ${count} to ${asName(to.name)}?`,
                    button: `Copy ${count}`,
                    destroys: replace,
                    source,
                    shown: [
                        `Copy from ${from.name} of ${source!.name} to ${to.name} of ${target!.name}:`,
                        ...items.map((item) => (item.path === item.to ? item.path : `${item.path} as ${item.to}`)),
                        replace ? "Files with the same names will be replaced." : "Files with the same names stay as they are.",
                    ]
                        .map(asLine)
                        .join("\n"),
                };
                const ifThere = replace ? "replace" : "skip";
                // `as const` keeps "copy" and the value of `ifThere` as literal types instead of
                // plain strings.
                const order = { kind: "copy", from: holderOf(from), to: holderOf(to), items, ifThere, looked } as const;
                // The transfer starts in the callback, so nothing is copied until `changeStorage`
                // calls it. `run` waits 20 seconds at most, then answers with the progress and the
                // id for look_at_transfer.
                return changeStorage(surroundings, to.account, call, change, () => surroundings.transfers.run(order, count, to.name, call));
            }),
    });

    tools.add({
        name: "look_at_transfer",
        title: "Look at a transfer",
        description: `Shows the state of a transfer that an upload, a copy or a deletion has started. It waits some seconds for the end.
Returns how much is done, and what has failed.`,
        input: { transfer: z.string().min(1).describe("Its id, as returned by the tool that started it") },
        reads: true,
        // Needs no account: `look` accepts only ids of transfers that `run` has started and throws
        // for others. A transfer that ended with failures also arrives as an error, with up to ten
        // of the reasons.
        run: ({ transfer }, call) => surroundings.transfers.look(transfer, call),
    });

    tools.add({
        name: "read_storage_table",
        title: "Read entities of a storage table",
        description: `Reads entities of a table in a storage account, in the order of their keys.
Returns their values, and where the next page begins. ${dataNotice}`,
        input: {
            ...accountInput,
            table: z.string().min(1),
            filter: z.string().default("").describe("In OData: PartitionKey eq 'north' and Amount gt 5"),
            from: z.string().optional().describe("The `next` value of the previous page"),
            count: z.number().int().min(1).max(200).default(50),
        },
        reads: true,
        run: ({ account, table, filter, from, count }, call) =>
            readStorage(surroundings, account, call, `Read table ${table}`, async () => {
                // `next` goes back unchanged as `from` in the following call, so no position is
                // kept here between pages.
                const { entities, next } = await tables.page(call, { account, table }, filter, from, count);
                // Values are shortened to `longestValue`, but the two keys stay whole, since
                // together they identify an entity.
                const rows = entities.map(({ partition, row, values }) => ({
                    PartitionKey: partition,
                    RowKey: row,
                    ...Object.fromEntries(Object.entries(values).map(([name, { text }]) => [name, startOf(text, longestValue)])),
                }));
                // JSON escapes line breaks inside values, so each entity stays on one line.
                const lines = rows.map((row) => JSON.stringify(row));
                // The end is recognised by a missing `next`, not by a page with fewer rows than
                // `count`.
                const note = next === undefined ? `${counted(rows.length, "entity", "entities")}, the last ones.` : `More from: ${next}`;
                return { text: [...lines, note].join("\n"), data: { rows, next } };
            }),
    });

    tools.add({
        name: "storage_guide",
        title: "How storage works here",
        description: `Explains copying between accounts, and folders and access lists of Data Lakes.
Returns a page of text. Read it before you copy or change access.`,
        input: {},
        reads: true,
        // Both sections are fixed texts, so this works before any account is open.
        run: async () => {
            const text = `${COPY_USER_GUIDE_SECTION}\n\n${ADLS_USER_GUIDE_SECTION}`;
            return { text, data: { text } };
        },
    });
}
