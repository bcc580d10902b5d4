/*
 * Copies and pastes storage items and whole tables through a clipboard that the backend keeps.
 * Copying only stores a reference there; pasting reads it back, settles conflicts with the user
 * and starts a transfer. Items go through a plan and `askPlan`, while a table needs a name for the
 * copy and its own question if that name is taken. Each exported function runs its work inside
 * `tellFailure`, so an error thrown on the way ends the action there.
 */
import type { StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { COPY_CHANNELS, type CopyPlan, type CopyRequests } from "../../backend/azure-storage/copy/requests.ts";
import { nameOf, type StorageHolder } from "../../backend/azure-storage/storageItems.ts";
import type { TablePlace } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import { backend } from "../backend/index.ts";
import { ask, askValues } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { readContents } from "../storage/accountContents.ts";
import { tellFailure } from "../storage/folder/folderChanges.ts";
import { readOpenFolders } from "../storage/folder/openFolders.ts";
import { askPlan, planned, someOf } from "./askPlan.ts";
import { startTransfer } from "./startTransfer.ts";

const copyRequests = backend.client<CopyRequests>(COPY_CHANNELS);

/** Larger copies always need a confirmation. */
const manyFiles = 1000;
/**
 * One GiB. Reaching either limit is enough, so 1000 tiny files count as a large copy too.
 */
const manyBytes = 1024 ** 3;

/**
 * A single path shows its last name, or the holder's name if that is empty, as for the root.
 * Several paths show a count such as "3 items".
 */
const titleOf = (paths: readonly string[], holder: StorageHolder): string =>
    paths.length === 1 ? nameOf(paths[0]!) || holder.name : counted(paths.length, "item");

/** Remembers what to copy. Nothing happens until it is pasted. */
export const copyItems = (from: StorageHolder, paths: string[]): Promise<void> =>
    tellFailure(async () => {
        // Awaited before the message, so that pasting isn't announced if the backend refuses the
        // request.
        await copyRequests.copy({ kind: "items", from, paths });
        tell(`${titleOf(paths, from)} can be pasted into any folder, even in another account.`);
    });

/** What the user should know before the copy starts. Empty if there is nothing unusual. */
function notesOn({ files, bytes, unfit, firstUnfit, isThroughHere }: CopyPlan): string[] {
    // A large copy gets exactly one of the two notes about its route below. That one note is
    // enough for `askPlan` to ask instead of starting at once.
    const isMuch = files >= manyFiles || bytes >= manyBytes;
    return [
        ...(unfit > 0 ? [`These names can't be used there, and will fail: ${someOf(firstUnfit, unfit)}.`] : []),
        ...(isMuch && isThroughHere ? ["Everything goes through this computer, since the services can't copy it between them."] : []),
        ...(isMuch && !isThroughHere ? ["The service copies everything itself, so nothing goes through this computer."] : []),
    ];
}

/** Copies the remembered items into a folder. Checks them first, and asks the user if anything would be lost or fail. */
export const pasteInto = (to: StorageHolder, folder: string): Promise<void> =>
    tellFailure(async () => {
        // Taken before the plan is made, so it is no later than anything the plan has read. It
        // goes along with the order.
        const looked = Date.now();
        const plan = await planned("copied", copyRequests.plan(to, folder));
        // No plan means that there is nothing to paste.
        if (!plan) {
            tell("No files have been copied yet. Select some in a container or a share, then copy them.");
            return;
        }
        const { from, items } = plan;
        const title = titleOf(
            items.map(({ path }) => path),
            from,
        );
        // Gives undefined if the user cancels, and nothing is started then. The root folder has no
        // name of its own, so the title uses the holder's.
        const ifThere = await askPlan(`Copy ${title} into ${nameOf(folder) || to.name}?`, "Copy", plan, notesOn(plan));
        if (ifThere) {
            // When the copy has ended, only the target's open folders are read again, since
            // copying leaves the source as it was.
            await startTransfer({ kind: "copy", from, to, items, ifThere, looked }, title, `${to.name}/${folder}`, () =>
                readOpenFolders(to),
            );
        }
    });

export const copyTable = (account: StorageAccount, table: string): Promise<void> =>
    tellFailure(async () => {
        await copyRequests.copy({ kind: "table", account: account.id, table });
        tell(`${table} can be pasted into any account from the account's menu.`);
    });

/** Copies the remembered table under a name that the user enters. */
export const pasteTable = (account: StorageAccount): Promise<void> =>
    tellFailure(async () => {
        const clip = await copyRequests.copied();
        // Items may have been copied instead of a table; they can't be pasted here and count as
        // none.
        if (clip?.kind !== "table") {
            tell("No table has been copied yet. Use its menu to copy it.");
            return;
        }
        const from: TablePlace = { account: clip.account, table: clip.table };
        // Within the same account the suggestion is a new name, such as ordersCopy for orders,
        // because the check below refuses the old one. In another account the old name is
        // suggested.
        const given = await askValues({
            title: `What should the copy of ${from.table} be called?`,
            text: `It goes into ${account.name}. 3 to 63 letters and digits, starting with a letter.`,
            fields: [{ name: "name", label: "Name", value: from.account === account.id ? `${from.table}Copy` : from.table }],
            stay: "Don't copy",
            next: "Copy the table",
        });
        const table = given?.get("name")?.trim();
        // Covers both a cancelled question and a name of nothing but spaces.
        if (!table) {
            return;
        }
        const to: TablePlace = { account: account.id, table };
        // Table names ignore case in Azure, so Orders and orders in one account are the same
        // table.
        if (from.account === to.account && from.table.toLowerCase() === table.toLowerCase()) {
            throw new Error(`${table} can't be copied into itself. Give the copy another name.`);
        }
        // A new table has no entities that could clash, so "skip" serves there without a question.
        // For an existing table the choice decides about entities with equal keys.
        const ifThere = (await copyRequests.isTableThere(to))
            ? await ask({
                  title: `Copy ${from.table} into the table ${table}?`,
                  text: `${table} already exists. Its entities stay, except those whose keys are in ${from.table} as well.`,
                  stay: "Don't copy",
                  choices: [
                      { id: "replace", label: "Copy and replace them", kind: "danger" },
                      { id: "skip", label: "Copy and keep them", kind: "next" },
                  ],
              })
            : "skip";
        if (ifThere) {
            // Reads the account's list of tables again at the end, so that a new table shows up.
            await startTransfer({ kind: "copyTable", from, to, ifThere }, from.table, `${account.name}/${table}`, () =>
                readContents(account, "tables"),
            );
        }
    });
