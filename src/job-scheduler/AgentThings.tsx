/*
 * Shows a table of one kind of Agent item, with a panel for editing the chosen or a new one. The
 * lists come from shared stores, while the edited item is a draft kept per tab, with its state
 * before and now. The difference between the two becomes the calls that the panel previews and
 * Save sends, after which the list is read again. A draft also records the place it was made for,
 * so that changes meant for one server can't be saved on another.
 */
import { useEffect, useState, type ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { callText, type AgentCall } from "../../backend/job-scheduler/mssql/agentCalls.ts";
import type { AgentThings as Things } from "../../backend/job-scheduler/types/agentPropertyTypes.ts";
import { listDatabases, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { ask } from "../pieces/questions.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { keepFree, tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { ListTable } from "../pieces/ListTable.tsx";
import { agentPlace, agentRequests, jobListOf, readJobs, readThings, useJobList, useThings, type ThingPart } from "./agentStore.ts";
import { hasChangedThing, setThingDraft, thingDraftIn, useThingDraft } from "./thingDrafts.ts";
import { thingKinds, type ThingKind } from "./thingKinds.tsx";
import { WaitingCalls } from "./WaitingCalls.tsx";

interface Props {
    /**
     * Identifies the draft, and marks the root element so that save can find this tab's inputs.
     */
    tab: string;
    connection: SavedConnection;
    part: ThingPart;
}

/** Lists the alerts, operators or proxies of an Agent, and edits one of them. */
export function AgentThings({ tab, connection, part }: Props): ReactNode {
    type Thing = Things[typeof part];
    const { id, name: server, readOnly = false } = connection;
    const place = agentPlace(connection);
    // The part is only known at run time, so the types of the kinds are merged into one here. The
    // list and the draft must belong to the same part for this to hold.
    const kind = thingKinds[part] as unknown as ThingKind<Thing>;
    const { answer: things, failure } = useThings(id, part);
    const kept = useThingDraft(tab);
    // The connection now leads to another server, which may have an item with the same name.
    const isElsewhere = kept?.before !== undefined && kept.place !== place;
    // When the connection leads to another server, an unchanged draft is ignored, but one with
    // changes stays visible until the user undoes it. A new item has no earlier state on any
    // server, so it is kept in either case.
    const draft = isElsewhere && !hasChangedThing(tab) ? undefined : kept;
    // Supplies the job names for the fields and the current time for the columns. Until it has
    // been read, the columns get the time of this computer.
    const { answer: jobList } = useJobList(id);
    const [news, setNews] = useState<string>();
    const [isSaving, setSaving] = useState(false);
    // This may be missing or something other than an array, in which case the fields are offered
    // no databases.
    const list = useMetaInfoStore(({ lists }) => lists.get(id));
    const [operators, setOperators] = useState<string[]>([]);
    // The place is a dependency because the same connection id can come to lead to another server,
    // whose operators must then be asked for.
    useEffect(() => {
        void listDatabases(id);
        if (!jobListOf(id)) {
            // The tab may have been opened with this part, before any jobs were read.
            void readJobs(id, false);
        }
        agentRequests.operators(id).then(
            (all) => setOperators(all.map(({ name }) => name)),
            // A login that may not see the operators can't choose one.
            () => {},
        );
    }, [id, part, place]);
    // A failure takes up the whole tab only while there is no list. Once there is one, it stays
    // visible and the footer reports the failure.
    if (!things) {
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> Asking {server}
            </p>
        ) : (
            <FailedNotice why={failure}>
                <button type="button" className="push-button" onClick={() => void readThings(id, part)}>
                    Try again
                </button>
            </FailedNotice>
        );
    }
    const before = draft?.before as Thing | undefined;
    const now = draft?.now as Thing | undefined;
    // Worked out again at each render, so the calls in the preview are the ones that Save sends.
    // For a new item, before is undefined.
    const calls: AgentCall[] = now ? kind.plan.save(before, now) : [];
    // An existing item counts as changed only if saving it would take at least one call, so an
    // edit that is typed back no longer counts. A new item is compared with the empty one instead,
    // as there is no earlier state.
    const isTouched = draft !== undefined && (before ? calls.length > 0 : JSON.stringify(now) !== JSON.stringify(kind.empty));
    // Opens an item, or an empty form for undefined. It refuses while there are unsaved changes,
    // because setting another draft would discard them.
    const show = (thing: Thing | undefined): void => {
        if (isTouched) {
            tell(`${now!.name || `The new ${kind.one}`} isn't saved yet. Save it or undo it first.`, { failed: true });
            return;
        }
        setNews(undefined);
        // A new item gets no before at all. Its absence is how the rest of the component tells a
        // new item from an existing one.
        setThingDraft(tab, { part, place, first: thing ?? kind.empty, now: thing ?? kind.empty, ...(thing && { before: thing }) });
    };
    /** While the server is busy, the tab may switch to another item or be closed. */
    const isStillShown = (): boolean => thingDraftIn(tab) === draft;
    // Sends the calls for both saving and deleting. It keeps using the draft of the render in
    // which it was started, so comparing that object with the tab's current draft shows whether
    // the user has moved on during the request.
    const run = async (todo: AgentCall[], said: string): Promise<void> => {
        setSaving(true);
        setNews(undefined);
        try {
            await agentRequests.change(id, todo);
            // Only the draft that was acted on is cleared. If the tab has since opened another
            // item, that item's draft must survive.
            if (isStillShown()) {
                setThingDraft(tab, undefined);
            }
            tell(said);
        } catch (error) {
            const { message } = error as Error;
            // The panel shows the error only while it still holds the item concerned. Otherwise
            // the message names the item and the server, as nothing on the screen would show what
            // it refers to.
            if (isStillShown()) {
                setNews(message);
            } else {
                tell(`${draft?.now.name} on ${server} could not be changed: ${message}`, { failed: true });
            }
        }
        setSaving(false);
        // The list is read after a failure too, so that the table shows what the server has now.
        // Saving has already been marked as over, so the buttons don't wait for this.
        await readThings(id, part);
    };
    // An item that was already incomplete on the server can still be changed.
    const unfinished = now && kind.whyUnfinished(now);
    // The reason why Save is disabled, or undefined if it isn't. Another server takes precedence.
    // An existing item is held back only by a reason it didn't have at first: one that already
    // lacked a value can be saved with that same gap, but not with a different one.
    const why = isElsewhere
        ? `The connection ${server} now leads to another server. Undo this, and make the change there.`
        : before && kind.whyUnfinished(before) === unfinished
          ? undefined
          : unfinished;
    const save = (): void => {
        // Looks only inside this tab's element, since other tabs may have invalid inputs of their
        // own. The first one found gets the focus and the browser's message is shown, and nothing
        // is sent.
        const wrong = document.querySelector<HTMLInputElement>(`[data-things="${tab}"] input:invalid`);
        if (wrong) {
            wrong.focus();
            tell(wrong.validationMessage, { failed: true });
        } else {
            void run(calls, `${now!.name} has been saved.`);
        }
    };
    // The call shown in the question is the same object that is sent, so the user agrees to
    // exactly what will run.
    const remove = async (thing: Thing): Promise<void> => {
        const drop = kind.plan.drop(thing);
        const answer = await ask({
            title: `Delete ${thing.name} from ${server}?`,
            sql: callText(drop),
            stay: "Keep it",
            choices: [{ id: "delete", label: `Delete ${thing.name}`, kind: "danger" }],
        });
        // There is only one choice, so any answer that isn't empty confirms the deletion.
        if (answer) {
            await run([drop], `${thing.name} has been deleted.`);
        }
    };
    // Used in two places: in the panel without a draft, and beside an existing item without
    // changes. While there are changes, Undo and Save take its place.
    const another = (
        <button type="button" className="plain-button" disabled={readOnly || isSaving} onClick={() => show(undefined)}>
            New {kind.one}…
        </button>
    );
    // Choosing the row that is already open does nothing, and fields can't change the draft during
    // saving. The preview stays empty while something prevents saving. Undo puts an existing item
    // back to its earlier state, but removes the draft altogether if the item is new or belongs to
    // another server. A read-only connection disables New, Delete and Save, while Undo remains
    // available.
    return (
        <div className="jobs-content" data-things={tab}>
            <div className="jobs-content" data-region="content">
                {things.length === 0 ? (
                    <p className="notice">
                        {kind.purpose} There are no {kind.title.toLowerCase()} yet.
                    </p>
                ) : (
                    <ListTable
                        isFirst
                        label={kind.title}
                        columns={kind.columns(jobList?.now ?? new Date().toISOString())}
                        rows={things}
                        chosen={things.findIndex(({ name }) => name === before?.name)}
                        choose={(thing) => thing.name !== before?.name && show(thing)}
                    />
                )}
            </div>
            {now ? (
                <WaitingCalls
                    title={before ? before.name : `New ${kind.one}`}
                    news={news}
                    calls={why === undefined ? calls : []}
                    fields={
                        <kind.Fields
                            thing={now}
                            change={(changes) => !isSaving && setThingDraft(tab, { ...draft!, now: { ...now, ...changes } })}
                            offers={{
                                operators,
                                jobs: (jobList?.jobs ?? []).map(({ name }) => name),
                                databases: Array.isArray(list) ? (list as string[]) : [],
                            }}
                        />
                    }
                >
                    {isSaving && <Ring label="Saving" />}
                    {before && !isTouched && another}
                    {before && !isTouched && (
                        <button type="button" className="plain-button" disabled={readOnly || isSaving} onClick={() => void remove(before)}>
                            Delete…
                        </button>
                    )}
                    {(isTouched || !before) && (
                        <>
                            <button
                                type="button"
                                className="plain-button"
                                disabled={isSaving}
                                onClick={() =>
                                    setThingDraft(
                                        tab,
                                        isElsewhere ? undefined : before && { part, place, before, first: before, now: before },
                                    )
                                }
                            >
                                Undo
                            </button>
                            <button
                                type="button"
                                className="push-button"
                                disabled={readOnly || isSaving || why !== undefined}
                                data-hint={readOnly ? "This connection is read-only" : why}
                                onClick={save}
                            >
                                Save
                            </button>
                        </>
                    )}
                </WaitingCalls>
            ) : (
                <section ref={keepFree} className="panel" data-region="panel" aria-label={kind.title}>
                    <div className="panel-head">
                        <small>{kind.purpose}</small>
                        <span className="push" />
                        {another}
                    </div>
                </section>
            )}
            <footer className="script-status">
                <span>{part === "proxies" && things.length !== 1 ? `${things.length} proxies` : counted(things.length, kind.one)}</span>
                {failure !== undefined && (
                    <span className="failed" role="alert" data-hint={failure}>
                        <Icon name="failed" /> Can't be refreshed: {failure}
                    </span>
                )}
                <span className="status-position">Times of the server</span>
            </footer>
        </div>
    );
}
