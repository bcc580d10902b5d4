/*
 * Shows the selected job with buttons to copy, switch, edit, start or stop it, and its history
 * below. The job comes from the caller's list, while its history is read here and passed on.
 * Starting takes an extra request, as the steps to choose from are fetched at the click and then
 * offered in a menu. On a read-only connection the buttons that would change something are
 * disabled, and the job can still be opened and looked at.
 */
import type { MouseEvent, ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ListedJob } from "../../backend/job-scheduler/types/jobTypes.ts";
import { openMenu } from "../pieces/menus.tsx";
import { keepFree, tell } from "../pieces/toasts.tsx";
import { watchUser } from "../workspace/openLater.ts";
import { agentRequests, useHistory } from "./agentStore.ts";
import { startJob, stopJob, switchJob } from "./jobActions.tsx";
import { whenWords } from "./scheduleWords.ts";
import { openJob, openNewJob } from "./openJob.ts";
import { JobHistory } from "./JobHistory.tsx";

/**
 * The job is an entry of the list that was read last, and now is the server's time from that same
 * list.
 */
interface Props {
    connection: SavedConnection;
    job: ListedJob;
    now: string;
}

/** Offers a choice of steps to start the job with. */
async function offerStart({ id, name: server }: SavedConnection, job: ListedJob, { currentTarget }: MouseEvent): Promise<void> {
    // Has to begin before the request, so that whatever the user does while waiting for the answer
    // is noticed.
    const hasGoneOn = watchUser();
    try {
        const { steps, startStep } = await agentRequests.read(id, job.id);
        if (hasGoneOn()) {
            // The user has moved on, and what they type elsewhere must not start a job.
            return;
        }
        // Undefined if startStep matches none of the steps. The first entry then just says "Now",
        // and all steps are listed after it.
        const first = steps.find(({ key }) => key === startStep);
        openMenu({ clientX: 0, clientY: 0, currentTarget, preventDefault() {} }, [
            `Start ${job.name} on ${server}`,
            { label: first ? `With its first step, ${first.name}` : "Now", icon: "run", run: () => void startJob(id, job) },
            ...steps
                .filter((step) => step !== first)
                .map(({ key, name }) => ({ label: `With step ${key}, ${name}`, run: () => void startJob(id, job, name) })),
        ]);
    } catch (error) {
        // Nothing awaits this function, so a failure that isn't shown here would go unnoticed.
        tell((error as Error).message, { failed: true });
    }
}

/** The selected job, with its actions and its history. */
export function JobPanel({ connection, job, now }: Props): ReactNode {
    // Read out here and not in JobHistory, which is mounted anew for each job and just displays
    // what it gets.
    const reading = useHistory(connection.id, job);
    // Serves as both the switch and the explanation: if it is set, the buttons are disabled and
    // show it as their hint.
    const why = connection.readOnly ? "This connection is read-only" : undefined;
    // The history is keyed by the job's id, so choosing another job discards the folded runs and
    // the chosen line of the one before.
    return (
        <section ref={keepFree} className="panel" data-region="panel" aria-label="Selected job">
            <div className="panel-head">
                <h2>{job.name}</h2>
                {job.schedules && <small>{whenWords(job.schedules)}</small>}
                <span className="push" />
                <button
                    type="button"
                    className="plain-button"
                    disabled={why !== undefined}
                    data-hint={why}
                    onClick={() => openNewJob(connection.id, job)}
                >
                    Copy…
                </button>
                <button
                    type="button"
                    className="plain-button"
                    disabled={why !== undefined}
                    data-hint={why}
                    onClick={() => void switchJob(connection.id, job, !job.enabled)}
                >
                    {job.enabled ? "Switch off" : "Switch on"}
                </button>
                <button type="button" className="plain-button" onClick={() => openJob(connection.id, job)}>
                    {why === undefined ? "Edit" : "Show all of it"}
                </button>
                {job.running ? (
                    <button
                        type="button"
                        className="plain-button"
                        disabled={why !== undefined}
                        data-hint={why}
                        onClick={() => void stopJob(connection, job)}
                    >
                        Stop…
                    </button>
                ) : (
                    <button
                        type="button"
                        className="plain-button"
                        disabled={why !== undefined}
                        data-hint={why}
                        onClick={(event) => void offerStart(connection, job, event)}
                    >
                        Start…
                    </button>
                )}
            </div>
            <JobHistory key={job.id} job={job} now={now} reading={reading} />
        </section>
    );
}
