/*
 * Changes the access lists below a folder and keeps the user informed by toasts. `changeBelow`
 * starts the request, shows its progress and ends with a message whose action leads on: to the
 * failures, or to a new start after an error or a stop. From the failures `showFailures` calls
 * `changeBelow` again, so the two can alternate until nothing fails or the user leaves it.
 */
import type { AclChange, AclOutcome, AclProgress } from "../../backend/azure-storage/hns/requests.ts";
import { nameOf } from "../../backend/azure-storage/storageItems.ts";
import { wasCancelled } from "../backend/connection.ts";
import { ask } from "../pieces/questions.tsx";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { counted } from "../results/shownTimes.ts";
import { FailureList } from "../storage-properties/FailureList.tsx";
import { lakeRequests } from "./lakeRequests.ts";

const listsOf = (count: number): string => counted(count, "access list");

/**
 * If 3 lists failed and all 3 are named, just their paths are tried again. If 3,000 failed and 100
 * are named, the folder's own path is passed instead.
 */
async function showFailures(change: AclChange, { failures, failed }: AclOutcome): Promise<void> {
    const choice = await ask({
        title: `${listsOf(failed)} stayed as ${failed === 1 ? "it was" : "they were"}`,
        text: <FailureList failures={failures} failed={failed} />,
        stay: "Leave them",
        choices: [{ id: "retry", label: `Try ${failed === 1 ? "it" : `the ${failed.toLocaleString("en")}`} again`, kind: "next" }],
    });
    if (choice) {
        // Where not all are known, the whole folder is done anew: what is so already stays so.
        const paths = failures.length < failed ? [change.folder] : failures.map(({ path }) => path);
        await changeBelow(change, paths);
    }
}

/** Changes the lists of all below a folder, or of what has failed before, and tells the user how it goes and ends. */
export async function changeBelow(change: AclChange, failedBefore?: string[]): Promise<void> {
    // The name can be empty, as for a path without one, and then the holder's name is shown.
    const work = `Changing who may use what is in ${nameOf(change.folder) || change.holder.name}`;
    const changing = failedBefore ? lakeRequests.retryBelow(change, failedBefore) : lakeRequests.changeBelow(change);
    const shown = tellWork(work, () => changing.cancel());
    // Kept outside the `try`, because after an error there is no outcome and the last progress is
    // the only count left.
    let last: AclProgress = { changed: 0, failed: 0 };
    try {
        const outcome = await changing.onPart((progress) => {
            last = progress;
            shown.update(`${work}: ${listsOf(progress.changed)} so far`, 0);
        });
        const { changed, failed } = outcome;
        if (failed > 0) {
            tell(`${listsOf(changed)} changed, ${failed.toLocaleString("en")} failed.`, {
                failed: true,
                action: { label: "Show them", run: () => void showFailures(change, outcome) },
            });
        } else {
            tell(`${listsOf(changed)} changed.`);
        }
    } catch (error) {
        const until = `${listsOf(last.changed)} had been changed until then.`;
        // Uses the same `failedBefore`, so a retry that was stopped begins again with its own
        // paths and not with the whole folder.
        const action = { label: "Begin anew", run: () => void changeBelow(change, failedBefore) };
        if (wasCancelled(error)) {
            tell(`Stopped. ${until}`, { action });
        } else {
            tell(`${(error as Error).message} ${until}`, { failed: true, action });
        }
    } finally {
        // Takes the progress away after success, failure and cancelling alike.
        shown.end();
    }
}
