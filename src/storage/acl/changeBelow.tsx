// Reports changes to all access lists below a folder. They run in the back end, independently of the window.
import type { AclChange, AclRun } from "../../../backend/azure-storage/hns/requests.ts";
import { nameOf } from "../../../backend/azure-storage/storageItems.ts";
import { ask } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { createToldRuns } from "../../pieces/toldRuns.ts";
import { counted } from "../../pieces/shownTimes.ts";
import { FailureList } from "../properties/FailureList.tsx";
import { lakeRequests } from "./lakeRequests.ts";

const listsOf = (count: number): string => counted(count, "access list");

/** Changes the access lists below a folder, or those that failed before. Reports the progress and the result. */
export async function changeBelow(change: AclChange, failedBefore?: string[]): Promise<void> {
    followAclRuns();
    try {
        await lakeRequests.startBelow(change, failedBefore);
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

async function showFailures({ id, change, failures, failed }: AclRun): Promise<void> {
    const choice = await ask({
        title: `${listsOf(failed)} stayed as ${failed === 1 ? "it was" : "they were"}`,
        text: <FailureList failures={failures} failed={failed} />,
        stay: "Leave them",
        choices: [{ id: "retry", label: `Try ${failed === 1 ? "it" : `the ${failed.toLocaleString("en")}`} again`, kind: "next" }],
    });
    await lakeRequests.forgetBelow(id);
    if (choice) {
        // If some failures aren't known by name, the entire folder is processed again. Lists that are already correct don't change.
        await changeBelow(change, failures.length < failed ? [change.folder] : failures.map(({ path }) => path));
    }
}

function tellEnd(run: AclRun): void {
    const { id, state, change, failedBefore, changed, failed, why } = run;
    if (state === "done" && failed > 0) {
        tell(`${listsOf(changed)} changed, ${failed.toLocaleString("en")} failed.`, {
            failed: true,
            action: { label: "Show them", run: () => void showFailures(run) },
        });
        return;
    }
    void lakeRequests.forgetBelow(id);
    if (state === "done") {
        tell(`${listsOf(changed)} changed.`);
        return;
    }
    const action = { label: "Start again", run: () => void changeBelow(change, failedBefore) };
    tell(`${why ?? "Stopped."} ${listsOf(changed)} had already been changed.`, { failed: state === "failed", action });
}

const runs = createToldRuns<AclRun>({
    watch: lakeRequests.watchBelow,
    work: ({ change, changed }) => ({
        name: `Changing access to everything in ${nameOf(change.folder) || change.holder.name}`,
        progress: `${listsOf(changed)} so far`,
        share: 0,
    }),
    cancel: lakeRequests.cancelBelow,
    end: tellEnd,
});

/** Starts when the first tab shows a Data Lake. */
export const followAclRuns = (): void => runs.follow();
