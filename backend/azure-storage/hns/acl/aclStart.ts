/*
 * Checks a change to all lists in a folder, then makes it while the caller waits and receives
 * progress. The check comes before the port is requested, so a refused change reaches no list.
 */
import type { Handlers } from "../../../../desktop/requests.ts";
import { storageError, StorageRefusal } from "../../storageErrors.ts";
import { isFolder } from "../../storageItems.ts";
import { accessListProblem, entriesProblem } from "../accessList.ts";
import type { DataLakePort } from "../dataLakePort.ts";
import type { AclChange, LakeRequests } from "../requests.ts";
import { runAclSteps } from "./aclRun.ts";

/** Returns why the change can't be made. */
export function aclRecursiveRequestProblem({ folder, steps }: Pick<AclChange, "folder" | "steps">): string | undefined {
    if (!isFolder(folder)) {
        return `${folder} is a file, so it has no content to change.`;
    }
    // One empty step is fine beside another with entries. Without any steps, `every` is true, so
    // that is refused too.
    if (steps.every(({ entries }) => entries.length === 0)) {
        return "There are no changes to make.";
    }
    for (const { mode, entries } of steps) {
        // Default entries without an id are refused as well. The mask has no id either, but a list
        // can do without it.
        if (mode === "remove" && entries.some(({ subject, id }) => id === "" && subject !== "mask")) {
            return "The owner, the owning group and all others can't be removed from single lists. Replace all lists completely instead.";
        }
        // `set` replaces whole lists, so its entries must form a complete one. The other modes
        // name only the entries concerned.
        const problem = mode === "set" ? accessListProblem(entries) : entriesProblem(entries);
        if (problem !== undefined) {
            return problem;
        }
    }
    return undefined;
}

export function checkAclChange(change: AclChange): void {
    const problem = aclRecursiveRequestProblem(change);
    if (problem !== undefined) {
        throw new StorageRefusal(storageError("unsupported", problem));
    }
}

/** Continues if single items fail, and returns them. */
export const createAclRecursiveHandler = (portOf: (account: string) => Promise<DataLakePort>): Handlers<LakeRequests>["changeBelow"] => ({
    async lasting({ signal, send }, change) {
        checkAclChange(change);
        const { holder, folder, steps } = change;
        return runAclSteps(await portOf(holder.account), holder.name, [folder], steps, signal, (progress) => void send(progress));
    },
});
