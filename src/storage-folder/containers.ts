/*
 * Creates and deletes the containers of an account, each after a question to the user. The
 * requests run inside tellFailure, and after a success the account's containers are read again.
 * Creating ends by opening the new container. Deleting begins with a count, because leased files
 * rule it out and the numbers go into the question.
 */
import type { StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { sizeText } from "../files/fileFacts.ts";
import { ask, askValues } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../results/shownTimes.ts";
import { readContents } from "../storage/accountContents.ts";
import { countItems, tellFailure } from "./folderChanges.ts";
import { storageFolders } from "./folderLists.ts";
import { openFolder } from "./openFolder.ts";

export async function newContainer(account: StorageAccount): Promise<void> {
    const given = await askValues({
        title: `What is the new container in ${account.name} called?`,
        text: "3 to 63 lower-case letters, digits and hyphens.",
        fields: [{ name: "name", label: "Name" }],
        stay: "Make none",
        next: "Make the container",
    });
    // A dismissed question gives no values, and a name of nothing but spaces is trimmed to an
    // empty one. Both end here without a request.
    const name = given?.get("name")?.trim();
    if (name) {
        await tellFailure(async () => {
            // The container has to exist before the list is read and the tab opens on it. If
            // creating fails, neither happens.
            await storageFolders.createContainer(account.id, name);
            readContents(account, "containers");
            openFolder({ account: account.id, kind: "container", name });
        });
    }
}

/** The user sees first how much goes with it. One with leased files stays. */
export const deleteContainer = (account: StorageAccount, name: string): Promise<void> =>
    tellFailure(async () => {
        // The empty folder path stands for the top of the container.
        const { files, bytes, leased } = await countItems({ account: account.id, kind: "container", name }, [{ kind: "folder", path: "" }]);
        // Told before the question, so that nobody is asked to confirm what can't be done.
        if (leased > 0) {
            tell(
                `${name} can't be deleted: ${counted(leased, "file")} in it ${leased === 1 ? "is" : "are"} leased. End the leases first.`,
                {
                    failed: true,
                },
            );
            return;
        }
        // With 0 files, the text and the button leave out the count; otherwise both name it.
        const choice = await ask({
            title: `Delete the container ${name}?`,
            text:
                files === 0
                    ? `It is in ${account.name}, and no file is in it.`
                    : `${counted(files, "file")} (${sizeText(bytes)}) in ${account.name} go with it. They come back only if the account keeps deleted containers for a while.`,
            stay: "Keep it",
            choices: [
                { id: "delete", label: files === 0 ? `Delete ${name}` : `Delete ${name} with ${counted(files, "file")}`, kind: "danger" },
            ],
        });
        if (choice) {
            // Awaited, since a list read any earlier could still hold the container.
            await storageFolders.removeContainer(account.id, name);
            readContents(account, "containers");
            tell(`${name} is deleted.`);
        }
    });
