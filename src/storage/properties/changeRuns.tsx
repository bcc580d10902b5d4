// Reports changes to many files, and offers to retry those that failed. They run in the back end, independently of the window.
import type { ChangeRun } from "../../../backend/azure-storage/properties/requests.ts";
import { ask } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { createToldRuns } from "../../pieces/toldRuns.ts";
import { counted } from "../../pieces/shownTimes.ts";
import { openFoldersOf, readOpenFolders } from "../folder/openFolders.ts";
import { refreshProperties } from "./chosenProperties.ts";
import { FailureList } from "./FailureList.tsx";
import { propertyRequests } from "./propertyRequests.ts";

/** Updates all open folders of the container. */
function refreshFolders({ items: { account, container } }: ChangeRun): void {
    const holder = { account, kind: "container", name: container } as const;
    readOpenFolders(holder);
    // `refreshProperties` skips tabs whose properties haven't been read completely, so this starts
    // no count that the user hasn't asked for.
    openFoldersOf(holder).forEach(({ tab }) => refreshProperties(tab));
}

/**
 * Failed and unchanged files count as done too: 7 changed, 2 the same and 1 failed make 10.
 */
const doneIn = ({ changed, same, failed }: ChangeRun): number => changed + same + failed;

const leftAsTheyWere = ({ failed, items }: ChangeRun): string =>
    `${counted(failed, "file")} in ${items.container} stayed as ${failed === 1 ? "it was" : "they were"}`;

async function tryAgain(id: string): Promise<void> {
    // `runs` is declared further down, which works because this is called only from a button or an
    // answer, after the module has loaded.
    runs.tellAgain(id);
    await propertyRequests.retry(id);
}

async function showFailures(run: ChangeRun): Promise<void> {
    const { id, state, failures, failed } = run;
    const failedOnes = failed === 1 ? "it" : `the ${failed.toLocaleString("en")}`;
    const choice = await ask({
        title: leftAsTheyWere(run),
        text: <FailureList failures={failures} failed={failed} />,
        stay: "Leave them",
        choices: [{ id: "retry", label: state === "failed" ? "Try all of them again" : `Try ${failedOnes} again`, kind: "next" }],
    });
    // Without a choice the files are left alone and the run is forgotten. A retry still needs its
    // id.
    if (choice) {
        await tryAgain(id);
    } else {
        await propertyRequests.forget(id);
    }
}

function tellEnd(run: ChangeRun): void {
    const { id, state, changed, same, failed, why, items } = run;
    const done = `${counted(changed, "file")} in ${items.container} changed${same > 0 ? `, ${same.toLocaleString("en")} were already up to date` : ""}`;
    // Checked before the state, so a run that stopped after some files failed also offers the
    // list, with `why` added to the message. If no file was changed or up to date, the message
    // only says what stayed as it was.
    if (failed > 0) {
        const left = changed + same === 0 ? leftAsTheyWere(run) : `${done}, ${failed.toLocaleString("en")} failed`;
        tell(why === undefined ? `${left}.` : `${left}. ${why}`, {
            failed: true,
            action: { label: "Show them", run: () => void showFailures(run) },
        });
        return;
    }
    // Reached only without failed files: there is no list to show, so the button retries directly.
    if (state === "failed") {
        tell(`${done}, then it stopped: ${why}`, { failed: true, action: { label: "Try again", run: () => void tryAgain(id) } });
        return;
    }
    tell(state === "cancelled" ? `Stopped. ${done}.` : `${done}.`);
    // The branches above return earlier, because their buttons still need the run.
    void propertyRequests.forget(id);
}

const runs = createToldRuns<ChangeRun>({
    watch: propertyRequests.watch,
    // While `expected` is undefined or 0, the share is 0, which avoids a division by zero. 30 of
    // 120 files give 0.25.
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
    // Folders are refreshed after a failed or cancelled run too, since some files may have changed
    // by then.
    end(run) {
        tellEnd(run);
        refreshFolders(run);
    },
});

/** Starts when the first tab opens that could change something, since the first request starts the storage process. */
export const followChanges = (): void => runs.follow();
