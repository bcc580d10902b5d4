// Changes of many files go on in the back end whatever the window shows. Here they are told, and what failed is tried again.
import type { ChangeRun } from "../../../backend/azure-storage/properties/requests.ts";
import { ask } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { createToldRuns } from "../../pieces/toldRuns.ts";
import { counted } from "../../pieces/shownTimes.ts";
import { openFoldersOf, readOpenFolders } from "../folder/openFolders.ts";
import { refreshProperties } from "./chosenProperties.ts";
import { FailureList } from "./FailureList.tsx";
import { propertyRequests } from "./propertyRequests.ts";

/** Shows it in all folders of the container that are open. */
function refreshFolders({ items: { account, container } }: ChangeRun): void {
    const holder = { account, kind: "container", name: container } as const;
    readOpenFolders(holder);
    openFoldersOf(holder).forEach(({ tab }) => refreshProperties(tab));
}

const doneIn = ({ changed, same, failed }: ChangeRun): number => changed + same + failed;

const leftAsTheyWere = ({ failed, items }: ChangeRun): string =>
    `${counted(failed, "file")} in ${items.container} stayed as ${failed === 1 ? "it was" : "they were"}`;

async function showFailures(run: ChangeRun): Promise<void> {
    const { id, failures, failed } = run;
    const choice = await ask({
        title: leftAsTheyWere(run),
        text: <FailureList failures={failures} failed={failed} />,
        stay: "Leave them",
        choices: [{ id: "retry", label: `Try ${failed === 1 ? "it" : `the ${failed.toLocaleString("en")}`} again`, kind: "next" }],
    });
    if (choice) {
        runs.tellAgain(id);
        await propertyRequests.retry(id);
    } else {
        await propertyRequests.forget(id);
    }
}

function tellEnd(run: ChangeRun): void {
    const { id, state, changed, same, failed, why, items } = run;
    const done = `${counted(changed, "file")} in ${items.container} changed${same > 0 ? `, ${same.toLocaleString("en")} were so already` : ""}`;
    if (failed > 0) {
        const left = changed + same === 0 ? leftAsTheyWere(run) : `${done}, ${failed.toLocaleString("en")} failed`;
        tell(why === undefined ? `${left}.` : `${left}. ${why}`, {
            failed: true,
            action: { label: "Show them", run: () => void showFailures(run) },
        });
        return;
    }
    const ends = { cancelled: `Stopped. ${done}.`, failed: `${done}, then it ended: ${why}`, done: `${done}.`, running: "" };
    tell(ends[state], { failed: state === "failed" });
    void propertyRequests.forget(id);
}

const runs = createToldRuns<ChangeRun>({
    watch: propertyRequests.watch,
    work(run) {
        const { expected, items } = run;
        const done = doneIn(run).toLocaleString("en");
        return {
            name: `Changing files in ${items.container}`,
            progress: `${done}${expected === undefined ? "" : ` of ${expected.toLocaleString("en")}`}`,
            share: expected ? doneIn(run) / expected : 0,
        };
    },
    cancel: propertyRequests.cancel,
    end(run) {
        tellEnd(run);
        refreshFolders(run);
    },
});

/** Begins with the first tab that could change something: the process for storage starts when it is first asked. */
export const followChanges = (): void => runs.follow();
