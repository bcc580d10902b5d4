/*
 * Renders the tab for a server's Agent: its jobs with the selected one in a panel, or its alerts,
 * operators or proxies. The tab's state says which connection, part and job are shown, so choosing
 * one of them means setting that state. For the jobs, the last list that could be read stays on
 * screen when a refresh fails or the server falls silent, and the status line then says how old it
 * is. All times are the server's. Leaving a part is refused while it has unsaved changes.
 */
import { useEffect, type ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { JobList, ListedJob } from "../../backend/job-scheduler/types/jobTypes.ts";
import { useSilence } from "../backend/useSilence.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { CommandButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { openMenu } from "../pieces/menus.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { Split } from "../pieces/Split.tsx";
import { counted, shownSecond } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { ListTable, type ListColumn } from "../pieces/ListTable.tsx";
import { AgentThings } from "./AgentThings.tsx";
import { agentRequests, readJobs, useHistory, useJobList, useJobsRead } from "./agentStore.ts";
import { secondsBetween, shownDate, shownMoment, shownSpan } from "./agentTimes.ts";
import { deleteJob, switchJob } from "./jobActions.tsx";
import { JobPanel } from "./JobPanel.tsx";
import { runsOf } from "./jobRuns.ts";
import type { JobsState } from "./jobsTab.tsx";
import { lastFailed, whatMatters } from "./jobWords.ts";
import { openJob, openNewJob } from "./openJob.ts";
import { OutcomeSign } from "./OutcomeSign.tsx";
import { whenWords } from "./scheduleWords.ts";
import { hasChangedThing, nameOfDraft, setThingDraft } from "./thingDrafts.ts";
import { thingKinds } from "./thingKinds.tsx";
import "./jobs.css";

/**
 * The order of the checks matters: a job that is running shows its progress even if it is switched
 * off, and a switched-off job says so instead of showing its last result.
 */
function State({ job: { running, enabled, outcome, stepCount } }: { job: ListedJob }): ReactNode {
    if (running) {
        // Uses the current step if it is known, or else the one after the last finished step: with
        // lastStep 2 it is step 3. If no step has finished, it is the first. As this is an
        // assumption, a number beyond stepCount is replaced by "Running" below, for instance after
        // the last of 4 steps has finished.
        const step = running.step ?? (running.lastStep === undefined ? 1 : running.lastStep + 1);
        return (
            <span className="outcome">
                <Ring />
                {stepCount !== undefined && step <= stepCount ? `Step ${step} of ${stepCount}` : "Running"}
            </span>
        );
    }
    if (!enabled) {
        return <span className="muted">Switched off</span>;
    }
    return outcome === undefined ? <span className="muted">Never run</span> : <OutcomeSign outcome={outcome} />;
}

/**
 * The time is the one at which the server made the list. The next run is compared with it as text,
 * which works because both are written from the year down to the second. A next run that has
 * passed, or that belongs to a switched-off job, leaves its cell empty.
 */
const columns = (now: string): ListColumn<ListedJob>[] => [
    { title: "Job", show: ({ name }) => name },
    { title: "State", show: (job) => <State job={job} /> },
    {
        title: "Last run",
        show({ running, lastRun }) {
            // During a run this is its start, or the start of the previous run if the current one
            // has no known start.
            const at = running?.since ?? lastRun;
            return at !== undefined && shownMoment(at, now);
        },
    },
    {
        title: "Took",
        is: "number",
        isRare: true,
        // For a running job this is the time since its start as of the list: since 10:00:00 and a
        // list of 10:01:30 give 90 seconds. It can't fall below zero, and it grows only when a
        // newer list arrives.
        show: ({ running, took }) =>
            running
                ? running.since !== undefined && `${shownSpan(Math.max(0, secondsBetween(running.since, now)))} so far`
                : took !== undefined && shownSpan(took),
    },
    { title: "Next run", show: ({ nextRun, enabled }) => enabled && nextRun !== undefined && nextRun >= now && shownMoment(nextRun, now) },
    { title: "When", is: "fills", show: ({ schedules }) => schedules && whenWords(schedules) },
];

/** Shown if the login may not see any jobs, since an empty list would mean that there are none. */
const Refused = ({ grant }: { grant: string }): ReactNode => (
    <div className="notice" data-region="content">
        <p>This login can't see any jobs. An administrator can allow it with these statements; then refresh.</p>
        <pre className="sql-box">{grant}</pre>
        <button type="button" className="push-button" onClick={() => void navigator.clipboard.writeText(grant)}>
            Copy the statements
        </button>
    </div>
);

/**
 * Puts a sentence about what matters above the table of jobs, and the panel of the selected job
 * below it. Clicking a row selects it through the tab's state, while opening or the menu leads to
 * the other actions.
 */
function Jobs({ state, setState, connection, list }: TabProps<JobsState> & { connection: SavedConnection; list: JobList }): ReactNode {
    const { jobs, now } = list;
    const failed = lastFailed(jobs);
    // Reads the history of the job that failed last, because the sentence can tell more with that
    // run's entries. The hook is called even if no job has failed; run is then undefined.
    const [run] = runsOf(useHistory(connection.id, failed).answer?.entries ?? []);
    const { first, more } = whatMatters(list, run);
    // Looked up by id in each list, so the panel gets the refreshed job. If the job has gone from
    // the list, no row is marked and the panel is hidden, but the id stays in the state.
    const chosen = jobs.find(({ id }) => id === state.chosen);
    const choose = ({ id }: ListedJob): void => setState({ ...state, chosen: id });
    // The job that failed last comes before the first one in the list. Both are missing if the
    // server has no jobs.
    const start = failed ?? jobs[0];
    useEffect(() => {
        // Selects the job that needs attention first. It stays selected.
        if (state.chosen === undefined && start) {
            // Runs just as long as the state has no selection. The dependency turns false once a
            // job is chosen, so later lists don't move the selection, even if another job fails
            // meanwhile. With an empty list it waits until a job appears.
            choose(start);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- once, with the first list
    }, [state.chosen === undefined && start]);
    return (
        <Split name="jobs" direction="column" sized="last" size={230} leastRest={180} label="Height of the history">
            <div className="jobs-content" data-region="content">
                <h1 className="sentence selectable">
                    {first}
                    <small className="muted">{more}</small>
                </h1>
                <ListTable
                    isFirst
                    label="Jobs"
                    columns={columns(now)}
                    rows={jobs}
                    chosen={jobs.findIndex((job) => job === chosen)}
                    choose={choose}
                    open={(job) => openJob(connection.id, job)}
                    offer={(event, job) =>
                        openMenu(event, [
                            { label: "Edit", icon: "edit", keys: "Enter", run: () => openJob(connection.id, job) },
                            { label: "Copy…", icon: "copy", run: () => openNewJob(connection.id, job) },
                            null,
                            {
                                label: job.enabled ? "Switch it off" : "Switch it on",
                                ...(connection.readOnly && { why: "read only" }),
                                run: () => void switchJob(connection.id, job, !job.enabled),
                            },
                            null,
                            {
                                label: `Delete ${job.name}…`,
                                icon: "delete",
                                ...(connection.readOnly && { why: "read only" }),
                                run: () => void deleteJob(connection, job),
                            },
                        ])
                    }
                />
            </div>
            {chosen && <JobPanel connection={connection} job={chosen} now={now} />}
        </Split>
    );
}

/**
 * Decides between waiting, failure, a refused login and the list. A grant in the answer means that
 * the login may not see the jobs, so neither the table nor the count is shown.
 */
function Content(props: TabProps<JobsState> & { connection: SavedConnection }): ReactNode {
    const { connection } = props;
    // Both can be set at once: the list from an earlier reading and the failure of the latest one.
    const { answer: list, failure } = useJobList(connection.id);
    useJobsRead(connection.id);
    // The ping and the reading go to the same connection. Whether the last reading worked is
    // passed along too, as a failure has a message of its own.
    const silentSince = useSilence(
        () => agentRequests.ping(connection.id),
        () => readJobs(connection.id, false),
        connection.id,
        failure === undefined,
    );
    // Either false or a whole sentence, so it can be used both as a condition and as text. The
    // status line prefers the failure when there are both.
    const silence = silentSince !== undefined && `${connection.name} hasn't answered since ${shownSecond(silentSince)}.`;
    // Without any list the failure takes up the page and offers another try. Once there is a list,
    // a failure appears in the status line instead and the jobs stay usable.
    if (!list) {
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> {silence || `Asking ${connection.name} for its jobs`}
            </p>
        ) : (
            <FailedNotice why={failure}>
                <CommandButton command="readJobs" icon="refresh" kind="next">
                    Try again
                </CommandButton>
            </FailedNotice>
        );
    }
    // Within half a day, the time alone is clear.
    const isOld = Date.now() - Date.parse(`${list.now}${list.offset}`) > 43_200_000;
    // The time in the status line is cut from the list's own text: "2030-01-31T09:15:00" gives
    // "09:15:00", without a conversion to the browser's time zone. Just the test for its age adds
    // the server's offset, since there it is compared with the browser's clock.
    return (
        <>
            {list.grant === undefined ? <Jobs {...props} list={list} /> : <Refused grant={list.grant} />}
            <footer className="script-status">
                {list.grant === undefined && <span>{counted(list.jobs.length, "job")}</span>}
                {(failure !== undefined || silence) && (
                    <span className="failed" role="alert" data-hint={failure}>
                        <Icon name="failed" /> {failure === undefined ? silence : `Can't be refreshed: ${failure}`} The jobs are as they
                        were {isOld && `on ${shownDate(list.now)} `}at {list.now.slice(11, 19)}.
                    </span>
                )}
                <span className="status-position">Times of the server, UTC{list.offset}</span>
            </footer>
        </>
    );
}

/**
 * Holds the bar with the choice of server and part, and below it either the jobs or one of the
 * other parts. Their keys contain the connection, and for the other parts also the part itself, so
 * a switch mounts them anew and nothing local carries over.
 */
export default function JobsPage(props: TabProps<JobsState>): ReactNode {
    const { id, state, setState } = props;
    const connection = useConnection(state.connection);
    // The state without its part, which is how the jobs themselves are represented. The selected
    // job is still in it, so it is selected again on return from another part.
    const { part: _, ...jobs } = state;
    /** Shows another part, unless unsaved changes would be lost. */
    const show = (next: JobsState): void => {
        if (hasChangedThing(id)) {
            tell(`You haven't saved ${nameOfDraft(id)} yet. Save it or undo it first.`, { failed: true });
        } else {
            // An unchanged draft belongs to the part that is being left, so it is dropped before
            // the next one appears.
            setThingDraft(id, undefined);
            setState(next);
        }
    };
    // Choosing another server builds a new state from the connection and the part. The selected
    // job is left out, because its id belongs to the previous server.
    return (
        <div className="jobs-page">
            <div className="bar" data-region="bar">
                <PlaceButton
                    place={state}
                    hint="Show another server's jobs"
                    serversOf="mssql"
                    choose={({ connection }) => show({ connection, ...(state.part && { part: state.part }) })}
                />
                <span className="gap" />
                <div className="segments" role="radiogroup" aria-label="Part of the Agent">
                    {([undefined, "alerts", "operators", "proxies"] as const).map((part) => (
                        <label key={part ?? "jobs"}>
                            <input
                                type="radio"
                                name={`part-${id}`}
                                checked={state.part === part}
                                onChange={() => show(part ? { ...state, part } : jobs)}
                            />
                            {part ? thingKinds[part].title : "Jobs"}
                        </label>
                    ))}
                </div>
                <span className="push" />
                {!state.part && (
                    <CommandButton command="newJob" icon="add">
                        New job…
                    </CommandButton>
                )}
                <CommandButton command="readJobs" icon="refresh" />
            </div>
            {connection ? (
                state.part ? (
                    <AgentThings key={`${connection.id} ${state.part}`} tab={id} connection={connection} part={state.part} />
                ) : (
                    <Content key={connection.id} {...props} connection={connection} />
                )
            ) : (
                <p className="notice" data-region="content">
                    This tab's connection is gone. Choose another one above.
                </p>
            )}
        </div>
    );
}
