/*
 * Shows the transfers from the store, one row each, with the buttons that fit their states. The
 * rows don't change a transfer themselves: a click sends a request through `inTransfers`, and a
 * row looks different once `useTransfers` delivers new data. Below a row, `Problem` shows a
 * question or a failure, with buttons to answer, to try again or to list the files concerned. The
 * components themselves remember only such a list and whether the panel is open.
 */
import { useState, type ReactNode } from "react";
import type { Transfer } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { ask, type Question } from "../pieces/questions.tsx";
import { Track } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { inTransfers, transferRequests, useTransfers } from "./transferStore.ts";
import { progressText, shareOf, summaryText } from "./transferWords.ts";
import "./transfers.css";

/**
 * The icon for each kind, and the word that `cancel` uses for its completed files, as in "are
 * already sent and stay". The type demands an entry for every kind, so a new one has to be added
 * here.
 */
const looks: Record<Transfer["kind"], { icon: IconName; done: string }> = {
    upload: { icon: "upload", done: "sent" },
    download: { icon: "export", done: "fetched" },
    delete: { icon: "delete", done: "deleted" },
    copy: { icon: "copy", done: "copied" },
    copyTable: { icon: "copy", done: "copied" },
    diskCopy: { icon: "copy", done: "copied" },
    diskDownload: { icon: "export", done: "fetched" },
    diskUpload: { icon: "upload", done: "sent" },
};

/**
 * Sends a request that needs no more than the transfer's id, without waiting for the result.
 */
const act = (name: "pause" | "goOn" | "retry", { id }: Transfer): void => void inTransfers(() => transferRequests[name](id));

/**
 * Stops a transfer or takes it out of the list. The request is the same for both; the state and
 * the counts of files decide whether the user is asked first, and with which words.
 */
async function cancel({ id, title, kind, state, files }: Transfer): Promise<void> {
    // These go without a question. A failed transfer belongs to them only if no file is done: with
    // 3 done and 2 failed, the user is asked whether to remove it, and with 3 done and none
    // failed, whether to stop it.
    const isOver = state === "done" || (state === "failed" && files.done === 0) || state === "stuck";
    const question: Question<"stop"> =
        // Without failed files, the transfer itself has failed and could still continue.
        state === "failed" && files.failed > 0
            ? {
                  title: `Remove ${title} from the list?`,
                  text: `You won't be able to see which ${counted(files.failed, "file")} failed or try ${files.failed === 1 ? "it" : "them"} again.`,
                  stay: "Keep it",
                  choices: [{ id: "stop", label: "Remove", kind: "danger" }],
              }
            : {
                  title: `Stop ${title} permanently?`,
                  text:
                      files.done > 0
                          ? `${counted(files.done, "file")} ${files.done === 1 ? "is" : "are"} already ${looks[kind].done} and stay${files.done === 1 ? "s" : ""}.`
                          : "Nothing has been transferred yet.",
                  stay: "Continue",
                  choices: [{ id: "stop", label: "Stop and remove incomplete files", kind: "danger" }],
              };
    // Without a choice by the user, nothing is sent and the transfer stays as it is.
    if (isOver || (await ask(question))) {
        await inTransfers(() => transferRequests.cancel(id));
    }
}

/** Shows why a transfer can't continue, and what the user can do about it. */
function Problem({ transfer }: { transfer: Transfer }): ReactNode {
    const { id, state, why, files } = transfer;
    // Undefined while the list is hidden. The row passes the state as the key of this component,
    // so a new state begins without a list, and the names from an answered question can't remain
    // under a later failure.
    const [names, setNames] = useState<readonly string[]>();
    // While the transfer asks, these are the files whose names are already in use. Otherwise they
    // are the failed files, each with its reason.
    const readNames = async (): Promise<readonly string[]> =>
        state === "asks" ? transferRequests.taken(id) : (await transferRequests.failures(id)).map(({ path, why }) => `${path}: ${why}`);
    // Hiding drops the names and showing reads them again, so a list that is opened later includes
    // files that have failed in the meantime.
    const whichOnes = (
        <button
            type="button"
            className="quiet-button"
            onClick={() => void inTransfers(async () => setNames(names ? undefined : await readNames()))}
        >
            {names ? "Hide them" : "Show which"}
        </button>
    );
    const list = names && <pre className="transfer-failures selectable">{names.join("\n")}</pre>;
    // A question comes before everything else: in this state, `why` isn't shown even if it is set.
    if (state === "asks") {
        return (
            <>
                <p className="transfer-problem">
                    <Icon name="warning" />
                    <span>
                        {counted(files.there, "file")} with the same name already {files.there === 1 ? "exists" : "exist"}.
                    </span>
                    <button
                        type="button"
                        className="plain-button"
                        onClick={() => void inTransfers(() => transferRequests.answer(id, "replace"))}
                    >
                        Replace {files.there === 1 ? "it" : "them"}
                    </button>
                    <button
                        type="button"
                        className="plain-button"
                        onClick={() => void inTransfers(() => transferRequests.answer(id, "skip"))}
                    >
                        Leave {files.there === 1 ? "it" : "them"} as {files.there === 1 ? "it is" : "they are"}
                    </button>
                    {files.all > 1 && whichOnes}
                </p>
                {list}
            </>
        );
    }
    // A reason in a transfer that is still running or counting belongs to a failure that is being
    // retried, so the user needn't do anything.
    const isWaiting = why !== undefined && (state === "running" || state === "counting");
    // There is nothing to tell. A failed transfer passes even without a reason, and the number of
    // its failed files is shown instead.
    if (why === undefined && state !== "failed") {
        return null;
    }
    // "Try again" is only for the failed state; a paused transfer with a reason shows just the
    // reason. The list is offered only if the transfer has more than one file.
    return (
        <>
            <p className="transfer-problem failed" role="alert">
                <Icon name="failed" />
                <span>{why ?? `${counted(files.failed, "file")} failed.`}</span>
                {isWaiting && <span className="muted">It will be tried again automatically.</span>}
                {state === "failed" && (
                    <button type="button" className="plain-button" onClick={() => act("retry", transfer)}>
                        Try again
                    </button>
                )}
                {files.failed > 0 && files.all > 1 && whichOnes}
            </p>
            {list}
        </>
    );
}

function TransferRow({ transfer }: { transfer: Transfer }): ReactNode {
    const { kind, title, target, state } = transfer;
    // A transfer can be paused while its files are still being counted.
    const runs = state === "running" || state === "counting";
    // While a transfer is stopping, its row has no close button, so the request to cancel can't be
    // sent a second time from there. A completed transfer has an empty element in the place of its
    // bar, which keeps the number of elements before the text the same.
    return (
        <li data-state={state}>
            <div className="transfer">
                <Icon name={looks[kind].icon} />
                <span className="transfer-title" data-hint={target}>
                    {title}
                </span>
                {state === "done" ? <span /> : <Track share={shareOf(transfer)} label={title} />}
                <small>{progressText(transfer)}</small>
                {runs && <IconButton icon="pause" label={`Pause ${title}`} onClick={() => act("pause", transfer)} />}
                {state === "paused" && <IconButton icon="run" label={`Resume ${title}`} onClick={() => act("goOn", transfer)} />}
                {state !== "stopping" && (
                    <IconButton
                        icon="close"
                        label={state === "done" || state === "failed" ? `Take ${title} out of the list` : `Stop ${title}…`}
                        onClick={() => void cancel(transfer)}
                    />
                )}
            </div>
            <Problem key={state} transfer={transfer} />
        </li>
    );
}

/** The panel is part of the window, not of a tab, since transfers continue whichever tab is active. */
export function TransferPanel(): ReactNode {
    const { transfers } = useTransfers();
    const [isOpen, setOpen] = useState(true);
    // This comes after the hooks, since React needs the same hooks in every rendering. Returning
    // null doesn't unmount the panel, so one that was collapsed is still collapsed when the next
    // transfer appears.
    if (transfers.length === 0) {
        return null;
    }
    // Collapsing leaves the head with its summary and removes the rows. Lists of files that were
    // open in them are closed when the panel is unfolded again.
    return (
        <section ref={keepFree} className="transfers" data-region="transfers" aria-label="Transfers">
            <header className="panel-head">
                <h2>Transfers</h2>
                <small className="muted" role="status">
                    {summaryText(transfers)}
                </small>
                <span className="push" />
                {transfers.some(({ state }) => state === "done") && (
                    <button type="button" className="quiet-button" onClick={() => void inTransfers(transferRequests.clear)}>
                        Clear completed
                    </button>
                )}
                <IconButton
                    icon={isOpen ? "choose" : "unfold"}
                    label={isOpen ? "Collapse the transfers" : "Show the transfers"}
                    onClick={() => setOpen(!isOpen)}
                />
            </header>
            {isOpen && (
                <ul data-focus tabIndex={0}>
                    {transfers.map((transfer) => (
                        <TransferRow key={transfer.id} transfer={transfer} />
                    ))}
                </ul>
            )}
        </section>
    );
}
