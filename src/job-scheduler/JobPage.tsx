/*
 * Renders the tab in which a job is created or changed, and the statements that saving would run.
 * The draft lives in the store of job editors under the tab's id, and the page asks for it to be
 * opened if the store has no entry. The fields below hand their edits to editJob as functions from
 * the current draft to the next one, and the new draft comes back through the store. Where the
 * editor also has the saved job, the two are compared to mark changes; a new job has none.
 */
import { useEffect, type ReactNode } from "react";
import { writeAgentDate } from "../../backend/job-scheduler/mssql/agentJobsDateUtils.ts";
import { isOnServer } from "../../backend/job-scheduler/mssql/jobPlan.ts";
import type { JobDefinition, JobStep } from "../../backend/job-scheduler/types/jobTypes.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { listDatabases, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { CommandButton, IconButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { Badge, EngineSign, Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { SqlText } from "../tables/SqlText.tsx";
import { ListTable, type ListColumn } from "../pieces/ListTable.tsx";
import { jobListOf } from "./agentStore.ts";
import { TextField } from "./fields.tsx";
import { refuseTyping } from "../workspace/focus.ts";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";
import { addSchedule, addStep, dropStep, setSchedule, setStep, whyUnfinished } from "./jobDraft.ts";
import { callsOf, changeEditor, editJob, openEditor, useJobEditors, type JobEditor, type JobState } from "./jobEditors.ts";
import { AboutFields, NotificationFields } from "./JobFields.tsx";
import { openJobs } from "./jobsTab.tsx";
import { ScheduleFields } from "./ScheduleFields.tsx";
import { scheduleWords } from "./scheduleWords.ts";
import { StepFields, subsystemName, thenWords } from "./StepFields.tsx";
import { WaitingCalls } from "./WaitingCalls.tsx";
import "./jobs.css";

/**
 * Leading blank lines are dropped first, so a command that starts with an empty line still shows
 * something: "\n  SELECT 1\nGO" gives "SELECT 1". Splitting yields at least one piece even for an
 * empty text, so the assertion holds.
 */
const firstLine = (text: string): string => text.trimStart().split("\n", 1)[0]!;

/** A changed value after the current one, as long as they differ. */
const changing = (was: string | undefined, is: string): ReactNode => (
    <>
        {was !== undefined && was !== is && <del>{was}</del>}
        {is}
    </>
);

/**
 * Takes the job as well as the step, because the words may have to refer to another step of that
 * same job.
 */
const afterFailure = (job: JobDefinition, { onFailure, onFailureStep }: JobStep): string => thenWords(job, onFailure, onFailureStep);

/**
 * The columns compare each step with its saved form. For a new job there is no saved form, so
 * nothing is marked and the first column just counts.
 */
function stepColumns(job: JobDefinition, before: JobDefinition | undefined): ListColumn<JobStep>[] {
    // Matches by key and not by position, so that inserting or deleting a step doesn't make the
    // ones after it look changed.
    const old = ({ key }: JobStep): JobStep | undefined => before?.steps.find((step) => step.key === key);
    return [
        {
            title: "",
            show: (step) => {
                const was = old(step);
                // Compares the text of both objects, which depends on the order of their
                // properties. Code that builds a changed step should keep that order, or an equal
                // step would be marked as changed.
                const isChanged = was !== undefined && JSON.stringify(was) !== JSON.stringify(step);
                // Shows "+" for a step that the saved job lacks, "~" for a changed one and
                // otherwise its position, counted from 1.
                return !was && before ? "+" : isChanged ? "~" : job.steps.indexOf(step) + 1;
            },
        },
        { title: "Step", show: ({ name }) => name || <span className="muted">No name yet</span> },
        { title: "Kind", show: ({ subsystem }) => subsystemName(subsystem) },
        {
            title: "Command",
            is: "fills",
            // Just the T-SQL commands go through SqlText; those of other subsystems are shown as
            // plain text.
            show: ({ command, subsystem }) => (
                <code>{subsystem === "TSQL" ? <SqlText text={firstLine(command)} /> : firstLine(command)}</code>
            ),
        },
        {
            title: "Retries",
            is: "number",
            isRare: true,
            // Both numbers become text before they are compared, so an earlier 0 is still shown:
            // from 0 to 3 appears as a struck out 0 followed by 3. A step without a saved form
            // passes undefined and shows its new value alone.
            show: (step) => changing(old(step) && String(old(step)!.retries), String(step.retries)),
        },
        {
            title: "When it fails",
            isRare: true,
            // The old words are made from the saved job and the new ones from the draft, as the
            // step they refer to may have another name or place in each. If there is an old step,
            // before must exist, which is what the assertion relies on.
            show: (step) => changing(old(step) && afterFailure(before!, old(step)!), afterFailure(job, step)),
        },
    ];
}

/**
 * Lists the steps and shows the fields of the selected one. The selection is a step's key, kept in
 * the editor next to the job, so it survives a change of the step's position.
 */
function Steps({ tab, editor, databases }: { tab: string; editor: JobEditor; databases: readonly string[] }): ReactNode {
    const { job, before, offers } = editor;
    // Becomes -1 if no step has the selected key. The lookup below then gives undefined, which
    // hides the fields and the delete button.
    const chosen = job.steps.findIndex(({ key }) => key === editor.step);
    const step = job.steps[chosen];
    const add = (): void =>
        editJob(tab, (now) => {
            // The new step takes the database of the selected step, or else the first one listed,
            // or else master. Its key isn't known before addStep returns, so the selection is set
            // in here.
            const { job: next, key } = addStep(now, editor.step, step?.database ?? databases[0] ?? "master");
            changeEditor(tab, { step: key });
            return next;
        });
    const drop = (): void =>
        editJob(tab, (now) => {
            // Selects the next step, or the previous one if the last was deleted: among A, B and
            // C, deleting B selects C and deleting C selects B. Deleting the sole step clears the
            // selection. The neighbours are looked up in the list that still contains the step,
            // since chosen is an index into that list.
            changeEditor(tab, { step: (job.steps[chosen + 1] ?? job.steps[chosen - 1])?.key });
            // A step is certain to exist here, as the button that calls this is rendered only with
            // a selected step.
            return dropStep(now, step!.key);
        });
    return (
        <>
            <div className="job-part">
                <h2>What it does</h2>
                <span className="push" />
                {step && <IconButton icon="delete" label={`Delete the step ${step.name}`} onClick={drop} />}
                <IconButton icon="add" label="Add a step after the selected one" onClick={add} />
            </div>
            <ListTable
                isFirst
                label="Steps"
                columns={stepColumns(job, before)}
                rows={job.steps}
                chosen={chosen}
                choose={({ key }) => changeEditor(tab, { step: key })}
            />
            {step && (
                <StepFields
                    // Saving changes the key of a new step, but its fields must keep the focus.
                    key={`${chosen} of ${job.steps.length}`}
                    job={job}
                    step={step}
                    offers={offers}
                    databases={databases}
                    change={(changes) => editJob(tab, (now) => setStep(now, step.key, changes))}
                />
            )}
        </>
    );
}

/**
 * Lists the job's schedules and offers to add a new one or to attach one that exists already. A
 * job without schedules is valid and gets a hint instead.
 */
function Schedules({
    tab,
    editor: { job, before, offers },
    connection,
}: {
    tab: string;
    editor: JobEditor;
    connection: string;
}): ReactNode {
    const add = (): void => {
        // The server's date, which may be a day ahead.
        const today = jobListOf(connection)?.now ?? new Date().toISOString();
        // The first ten characters are the date alone, so "2030-01-31T23:50:00" starts the new
        // schedule on "2030-01-31". The browser's clock, in UTC, is used if no list of jobs has
        // been read for this connection.
        editJob(tab, (now) => addSchedule(now, writeAgentDate(today.slice(0, 10))!));
    };
    // Leaves out the schedules that the draft already has, so that none can be attached twice. One
    // that is removed from the draft is offered again.
    const others = offers.schedules.filter(({ key }) => !job.schedules.some((schedule) => schedule.key === key));
    // The heading for existing schedules is false, and not a label, when there are none to choose
    // from.
    const entries = (): MenuEntries => [
        { label: "New time", icon: "add", run: add },
        others.length > 0 && "Use an existing schedule",
        ...others.map((schedule) => ({
            label: `${schedule.name}: ${scheduleWords(schedule)}`,
            // Attaches a copy whose count of jobs already includes this one: a schedule used by 2
            // jobs is shown as used by 3. The offered object itself stays unchanged, so removing
            // the schedule and attaching it again doesn't count twice.
            run: () => editJob(tab, (now) => ({ ...now, schedules: [...now.schedules, { ...schedule, jobs: schedule.jobs + 1 }] })),
        })),
    ];
    return (
        <>
            <div className="job-part">
                <h2>When it runs</h2>
                <span className="push" />
                <MenuButton entries={entries} align="end">
                    <IconButton icon="add" label="Add a time" />
                </MenuButton>
            </div>
            {job.schedules.length === 0 && <p className="side-hint">Only when someone starts it.</p>}
            {job.schedules.map((schedule) => {
                // Takes the schedule out of the draft's list by its key. It serves both forms
                // below, the plain words and the editable fields.
                const remove = (): void =>
                    editJob(tab, (now) => ({ ...now, schedules: now.schedules.filter(({ key }) => key !== schedule.key) }));
                // Other jobs already use the schedule, so it can't be edited before it is saved with this one.
                return isOnServer(schedule) && !before?.schedules.some(({ key }) => key === schedule.key) ? (
                    <div key={schedule.key} className="in-words">
                        <span>{scheduleWords(schedule)}</span>
                        <IconButton icon="delete" label="Remove this schedule from the job" onClick={remove} />
                        <small>It can be changed once the job has been saved.</small>
                    </div>
                ) : (
                    <ScheduleFields
                        key={schedule.key}
                        schedule={schedule}
                        change={(changes) => editJob(tab, (now) => setSchedule(now, schedule.key, changes))}
                        remove={remove}
                    />
                );
            })}
        </>
    );
}

/**
 * The part of the page that needs an opened draft: the scrolling fields, the bar with the waiting
 * statements and the status line. The bar appears if there are statements to run or news to tell,
 * and its buttons give way to a sign while a save is under way.
 */
function Content({ id: tab, state, editor }: TabProps<JobState> & { editor: JobEditor }): ReactNode {
    const { job, before, offers, news, isSaving } = editor;
    const list = useMetaInfoStore(({ lists }) => lists.get(state.connection));
    // The store may hold something other than a list here. That counts as no databases, so the
    // fields can be used before the names are known.
    const databases = Array.isArray(list) ? (list as string[]) : [];
    // Asks for the names again when the tab moves to another connection. The answer arrives
    // through the store and not through this call.
    useEffect(() => void listDatabases(state.connection), [state.connection]);
    // Merges into the draft as it is when the edit is applied, not into the job of this render, so
    // two edits in quick succession don't overwrite each other.
    const change = (changes: Partial<JobDefinition>): void => editJob(tab, (now) => ({ ...now, ...changes }));
    const calls = callsOf(editor);
    // A new job can lack something it needs. While it does, the reason is the title of the bar and
    // the statements are held back. A job with a saved form skips this check.
    const why = before ? undefined : whyUnfinished(job);
    const own = useFirstFocus<HTMLDivElement>();
    return (
        <>
            <div className="scroll" data-region="content" ref={own}>
                <Steps tab={tab} editor={editor} databases={databases} />
                <Schedules tab={tab} editor={editor} connection={state.connection} />
                <div className="job-part">
                    <h2>Who is notified</h2>
                </div>
                <NotificationFields job={job} offers={offers} change={change} />
                <div className="job-part">
                    <h2>Details</h2>
                </div>
                <AboutFields job={job} offers={offers} change={change} />
            </div>
            {(calls.length > 0 || news !== undefined) && (
                <WaitingCalls
                    title={before ? `${counted(calls.length, "statement")} to change ${before.name}` : (why ?? `New job ${job.name}`)}
                    news={news}
                    calls={why === undefined ? calls : []}
                >
                    {isSaving ? (
                        <>
                            <Ring />
                            <span role="status">Saving</span>
                        </>
                    ) : (
                        <>
                            <CommandButton command="undoJob" icon="undo" kind="plain">
                                Undo all
                            </CommandButton>
                            <CommandButton command="saveJob" icon="save" kind="next">
                                Save
                            </CommandButton>
                        </>
                    )}
                </WaitingCalls>
            )}
            <footer className="script-status">
                <span>{job.owner ? `Belongs to ${job.owner}` : "Belongs to the user who creates it"}</span>
                <span className="status-position">Times of the server</span>
            </footer>
        </>
    );
}

/**
 * Follows the state of the tab's editor: a sign while it is missing or opening, a notice with a
 * retry if that failed, and the fields once it is open. The name and the switch sit in the bar and
 * edit the same draft as the fields below.
 */
export default function JobPage(props: TabProps<JobState>): ReactNode {
    const { id, state } = props;
    const open = useJobEditors(({ tabs }) => tabs.get(id));
    const connection = useConnection(state.connection);
    const editor = open?.is === "open" ? open.editor : undefined;
    // Runs when the store has no entry for the tab. A failed attempt leaves an entry, so it isn't
    // repeated by itself; the button in the notice does that.
    useEffect(() => {
        if (!open) {
            void openEditor(id);
        }
    }, [open, id]);
    // Keys are caught in the capture phase, before a field inside the page gets them, so that
    // typing can be refused while a save is under way.
    return (
        <div className="job-page" data-job={id} onKeyDownCapture={(event) => void (editor?.isSaving && refuseTyping(event))}>
            <div className="bar" data-region="bar">
                {connection && (
                    <>
                        <span className="connection">
                            <EngineSign engine={connection.engine} isConnected={editor !== undefined} />
                            <span>{connection.name}</span>
                        </span>
                        {connection.production && <Badge kind="error">Production</Badge>}
                        {connection.readOnly && <Badge icon="readOnly">Read only</Badge>}
                        <span className="crumbs">
                            <Icon name="unfold" />
                            <button type="button" className="link" onClick={() => openJobs(connection)}>
                                Jobs
                            </button>
                            <Icon name="unfold" />
                        </span>
                    </>
                )}
                {editor && (
                    <>
                        <TextField
                            label="Name"
                            placeholder="Name of the job"
                            isFirst={editor.before === undefined}
                            width={24}
                            value={editor.job.name}
                            onValue={(name) => editJob(id, (job) => ({ ...job, name }))}
                        />
                        <span className="push" />
                        <label className="check">
                            <input
                                type="checkbox"
                                checked={editor.job.enabled}
                                onChange={({ target }) => editJob(id, (job) => ({ ...job, enabled: target.checked }))}
                            />
                            Switched on
                        </label>
                    </>
                )}
            </div>
            {editor && <Content {...props} editor={editor} />}
            {open?.is === "failed" && (
                <FailedNotice why={open.why}>
                    <button type="button" className="push-button" onClick={() => void openEditor(id)}>
                        Try again
                    </button>
                </FailedNotice>
            )}
            {(!open || open.is === "opening") && (
                <p className="opening muted" role="status">
                    <Ring /> Reading the job
                </p>
            )}
        </div>
    );
}
