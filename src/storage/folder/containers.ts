/*
 * Creates and deletes containers and file shares. Both kinds take the same path, and `kinds`
 * supplies the requests and the part of the account's contents to read again. The user is asked
 * before a request changes something, and the display follows once it has succeeded. The requests
 * run within `tellFailure`, so an error is shown and the steps after it are skipped.
 */
import type { StorageContent } from "../../../backend/azure-storage/accounts/requests.ts";
import type { StorageAccount } from "../../../backend/azure-storage/accounts/storageAccount.ts";
import { isSameHolder, type StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { readContents } from "../accountContents.ts";
import { closeTabsOf } from "../closeTabsOf.ts";
import { countItems, tellFailure } from "./folderChanges.ts";
import { storageFolders } from "./folderLists.ts";
import { openFolder } from "./openFolder.ts";
import { shareRequests } from "./shareRequests.ts";

type Kind = StorageHolder["kind"];

/**
 * The functions are detached from their objects here, so they must not rely on `this` being
 * `storageFolders` or `shareRequests`.
 */
const kinds: Record<Kind, { content: StorageContent } & Record<"create" | "remove", (account: string, name: string) => Promise<void>>> = {
    container: { content: "containers", create: storageFolders.createContainer, remove: storageFolders.removeContainer },
    share: { content: "shares", create: shareRequests.create, remove: shareRequests.remove },
};

export async function newHolder(account: StorageAccount, kind: Kind): Promise<void> {
    const given = await askValues({
        title: `What should the new ${kind} in ${account.name} be called?`,
        text: "3 to 63 lower-case letters, digits and hyphens.",
        fields: [{ name: "name", label: "Name" }],
        stay: "Don't create it",
        next: `Create the ${kind}`,
    });
    // Nothing happens if the question was left or the name is blank. The rules in its text aren't
    // checked here, so a refusal arrives as an error from `create`.
    const name = given?.get("name")?.trim();
    if (name) {
        await tellFailure(async () => {
            await kinds[kind].create(account.id, name);
            // Isn't awaited, so the new folder opens without waiting for the account's contents.
            readContents(account, kinds[kind].content);
            openFolder({ account: account.id, kind, name });
        });
    }
}

/** Nobody needs a more exact number before a deletion, and counting millions of files takes half an hour. */
const mostCounted = 100_000;

/** First shows the user how much will be deleted. If files have leases, the container or share isn't deleted. */
export const deleteHolder = (account: StorageAccount, kind: Kind, name: string): Promise<void> =>
    tellFailure(async () => {
        // A folder with an empty path stands for everything in the holder.
        const { files, bytes, leased } = await countItems({ account: account.id, kind, name }, [{ kind: "folder", path: "" }], mostCounted);
        // Counting may end early at the limit, so from 100,000 files on, the number is just a
        // lower bound.
        const amount = `${files < mostCounted ? "" : "at least "}${counted(files, "file")}`;
        // Comes before the question, so that nobody confirms a deletion that won't be made.
        if (leased > 0) {
            tell(
                `${name} can't be deleted: ${counted(leased, "file")} in it ${leased === 1 ? "is" : "are"} leased. End the leases first.`,
                {
                    failed: true,
                },
            );
            return;
        }
        const choice = await ask({
            title: `Delete the ${kind} ${name}?`,
            text:
                files === 0
                    ? `It is in ${account.name} and contains no files.`
                    : `It is in ${account.name} and contains ${amount} (${sizeText(bytes)}). It can only be restored if the account keeps deleted ${kind}s for a while.`,
            stay: "Keep it",
            choices: [{ id: "delete", label: files === 0 ? `Delete ${name}` : `Delete ${name} with ${amount}`, kind: "danger" }],
        });
        if (choice) {
            // Has to succeed before the tabs are closed. If it fails, they stay open.
            await kinds[kind].remove(account.id, name);
            const gone = { account: account.id, kind, name };
            // Tabs without a holder are left alone.
            await closeTabsOf(({ holder }) => holder !== undefined && isSameHolder(holder as StorageHolder, gone));
            readContents(account, kinds[kind].content);
            tell(`${name} is deleted.`);
        }
    });
