/*
 * Takes a table design from the user's last edit to the database, or into a script tab.
 * `saveDesign` sets the order: apply the open cell, look for missing values, plan the statements,
 * ask, and let `run` execute them. These steps share the design in the store, found by tab, and
 * `saveDesign` looks it up again after waiting, because the design may be gone or edited by then.
 * Edits are noticed by comparing the draft object itself, so a changed draft must be a new object.
 * While `saving` is set, a second save goes no further.
 */
import { startDatabase } from "../../backend/connections/savedConnection.ts";
import { beforeMore } from "../../backend/ddl/scriptText.ts";
import type { DesignStep } from "../../backend/table-designer/designTypes.ts";
import type { ReadDesign } from "../../backend/table-designer/requests.ts";
import { structureScript } from "../../backend/table-designer/structureScript.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { engines } from "../../language/engines.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { databaseWord } from "../connections/databasePlace.ts";
import { Badge } from "../pieces/Signs.tsx";
import { ask, type Question } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { openTab, setTabState, setTabSubject, useWorkspaceStore, writeTabText } from "../stores/workspaceStore.ts";
import { refreshTabsOf } from "../tables/openTables.ts";
import { designOf, isEqual } from "./designDraft.ts";
import { placeOf, restoreDesignerState } from "./designerState.ts";
import {
    changedMeanwhile,
    changeDesign,
    designerRequests,
    designIn,
    isChanged,
    planDesign,
    refreshDesign,
    takeRead,
} from "./designStore.ts";
import { finishField } from "./openField.ts";
import { missing, sectionOf, sections } from "./sections.ts";

/** The statement as written in a script. */
export const writtenSql = ({ sql }: DesignStep): string => (sql.endsWith(";") ? sql : `${beforeMore(sql)};`);

/** For users who aren't allowed to run the statements here, or who keep them with other scripts. */
export function openAsScript(tab: string): void {
    // Needs a design that already has a plan, because `plan!` below fails without one. The
    // statements are taken over whatever their `fails` or `loses` say.
    const { plan, read } = designIn(tab)!;
    const { connection, database } = restoreDesignerState(useWorkspaceStore.getState().getTab(tab)!.state);
    const { engine } = read.offers;
    const script = openTab("script", "Script", { language: engines[engine].language, connection, database });
    const statements = plan!.steps.map(({ sql }) => sql);
    writeTabText(script, () => `${structureScript(engine, statements)}\n`);
}

/** Asks the user to confirm the changes, with the exact statements that will run. */
function questionOf(tab: string, steps: readonly DesignStep[]): Question<"save"> {
    const { draft, read } = designIn(tab)!;
    const state = restoreDesignerState(useWorkspaceStore.getState().getTab(tab)!.state);
    const connection = connectionOf(state.connection);
    // An existing table is called by its current name even if the draft renames it: renaming `a`
    // to `b` asks "Change a?".
    const name = draft.before?.name ?? draft.name;
    const losing = steps.filter(({ loses }) => loses !== undefined);
    const breaking = steps.flatMap(({ breaks }) => breaks ?? []);
    const does = draft.before ? "Change" : "Create";
    const dropped = losing.filter((step) => step.does === "drop").map(({ about }) => about);
    // True only if every losing step is a drop and all of them have the same `about`. Two losing
    // steps about `x` leave one entry in the set, so the title can name it. Drops of `x` and `y`
    // leave two, and the question falls back to "lose data".
    const isOnlyDropping = losing.length > 0 && dropped.length === losing.length && new Set(dropped).size === 1;
    const danger = isOnlyDropping
        ? `Drop ${dropped[0]}${steps.every((step) => step.does === "drop") ? "" : ", change the rest"}`
        : `Change ${name} and lose data`;
    const database = state.database ?? (connection && startDatabase(connection));
    const where = `${connection?.name}, ${connection && database ? `${databaseWord(connection)} ${database}, ` : ""}${name}`;
    // Steps that break something without losing data keep the plain title and label, but still
    // turn the button into the danger kind.
    return {
        title:
            losing.length === 0 ? `${does} ${name}?` : isOnlyDropping ? `Drop ${dropped[0]} permanently?` : `Change ${name} and lose data?`,
        text: (
            <>
                <p>
                    {connection?.production && <Badge kind="error">Production</Badge>} {where}.{" "}
                    {[...losing.map(({ loses }) => loses), ...breaking].join(" ")}
                </p>
                <p>
                    {read.offers.isTransactional
                        ? "These statements will run, in one transaction:"
                        : "These statements will run. Each one is permanent as soon as it has run:"}
                </p>
            </>
        ),
        sql: steps.map(writtenSql).join("\n"),
        stay: losing.length === 0 ? `Don't ${does.toLowerCase()} it` : "Keep it",
        choices: [
            {
                id: "save",
                label: losing.length === 0 ? `${does} ${name}` : danger,
                kind: losing.length + breaking.length === 0 ? "next" : "danger",
            },
        ],
    };
}

/** Moves the focus to the first value that is needed before there can be any SQL. Returns whether one was missing. */
function showMissing(tab: string): boolean {
    const { draft, read } = designIn(tab)!;
    // Only the first gap is shown. The others come up one by one as the user saves again, so the
    // order in which `missing` reports them is the order in which the user is led through them.
    const [first] = missing(draft, read.offers.engine);
    if (!first) {
        return false;
    }
    tell(first.text, { failed: true });
    // Without an entry the gap concerns the table as a whole, such as its missing name, and there
    // is no cell to go to.
    if (first.entry) {
        const { list, row } = first.entry;
        const section = sectionOf(list, row.now);
        // The position is searched by title because the cells vary with engine and draft. The
        // titles used in `missing` must therefore match those of the cells exactly, or this gives
        // -1.
        const cell = sections[section].cells(read.offers.engine, draft).findIndex(({ title }) => title === first.cell);
        const state = restoreDesignerState(useWorkspaceStore.getState().getTab(tab)!.state);
        setTabState(tab, { ...state, section });
        // The positions in the other sections are kept. Even an empty `field` counts as an open
        // field where `saveDesign` tests it.
        changeDesign(tab, { active: { ...designIn(tab)!.active, [section]: { row: row.id, at: 0, cell } }, field: {} });
    }
    return true;
}

/**
 * Runs the confirmed steps and returns true only if all were saved. Each way out after the wait
 * clears `saving`; if one didn't, the tab could never be saved again.
 */
async function run(tab: string, steps: DesignStep[]): Promise<boolean> {
    const { draft, read: before } = designIn(tab)!;
    const state = restoreDesignerState(useWorkspaceStore.getState().getTab(tab)!.state);
    const saving = designerRequests.save(
        placeOf(state),
        draft.before,
        designOf(draft, before.offers.engine),
        steps.map(({ sql }) => sql),
    );
    const progress = (step: number): void => {
        // In a transaction no step counts as done while others are still to come. Otherwise `step`
        // 2 of 5 means that the first two are permanent.
        const done = before.offers.isTransactional ? [] : steps.slice(0, step);
        const shown = { step, of: steps.length, cancel: () => saving.cancel() };
        changeDesign(tab, { refusal: undefined, news: undefined, saving: shown, done });
        // The window may be closed before the save ends.
        writeTabText(tab, () => JSON.stringify({ draft, done }));
    };
    // Sets `saving` before the first wait, so that another save started meanwhile finds it.
    progress(0);
    /** The table may already have its new name even if a later statement was refused. */
    const followName = ({ design }: ReadDesign): void => {
        if (design) {
            const { schema, name } = design;
            // The state is read anew, since the user may have switched sections during the save.
            // The old one serves only if the tab no longer exists.
            setTabState(tab, { ...restoreDesignerState(useWorkspaceStore.getState().getTab(tab)?.state ?? state), schema, name });
            setTabSubject(tab, name);
        }
    };
    const refreshTabs = ({ design }: ReadDesign): void => {
        if (design) {
            const { schema, name } = design;
            void refreshTabsOf({ ...placeOf(state), schema, name }, draft.before);
        }
    };
    try {
        const saved = await saving.onPart(progress);
        // The old design is taken out first. If the table is gone, `saved.read` may have no
        // `design` to overwrite it with, and the old one would pass for the current one.
        const { design: _, ...known } = before;
        const read: ReadDesign = { ...known, ...saved.read };
        // The table found here isn't the one being designed. Its design isn't taken over, so the
        // draft stays as it is and only needs another name.
        if (saved.is === "changed" && !draft.before && read.design) {
            const news = `A table named ${draft.name} already exists, so nothing was saved. Give this one another name.`;
            changeDesign(tab, { saving: undefined, news });
            return false;
        }
        if (saved.is === "changed") {
            // If the table itself is as it was, the change must lie in something else that the
            // statements rely on.
            const news = isEqual(draft.before, read.design)
                ? "Something these statements depend on has changed. Here is the new version."
                : changedMeanwhile(draft.before!.name, read.design !== undefined);
            takeRead(tab, read, false, { saving: undefined, plan: undefined, news: `${news} Nothing was saved.` });
            return false;
        }
        if (saved.is === "refused") {
            const { step, why, code, done, isUnknown } = saved;
            // A new table of which no statement has taken effect doesn't exist yet, so there is no
            // name to follow and no other tab to refresh.
            if (draft.before || done > 0) {
                followName(read);
                refreshTabs(read);
            }
            const refusal = { ...(step && { step }), why, done, ...(code !== undefined && { code }), ...(isUnknown && { isUnknown }) };
            // The reported count replaces the estimate from the last progress: with `done` 2, the
            // first two steps remain.
            changeDesign(tab, { done: steps.slice(0, done) });
            takeRead(tab, read, false, { saving: undefined, refusal });
            return false;
        }
        followName(read);
        refreshTabs(read);
        const { name } = read.design!;
        takeRead(tab, read, true, { saving: undefined, showsFields: false });
        tell(draft.before ? `${name} changed.` : `${name} created.`);
        return true;
    } catch (error) {
        // The pattern leaves exactly one full stop before the next sentence: "Timeout" and
        // "Timeout." both become "Timeout.".
        const news = wasCancelled(error)
            ? "You cancelled it before anything was changed."
            : `${(error as Error).message.replace(/\.?$/, ".")} Refresh the table (F5) to see its current state.`;
        changeDesign(tab, { saving: undefined, news });
        return false;
    }
}

/** Returns why the server would refuse the design. */
function foretold(tab: string): string | undefined {
    const { plan } = designIn(tab)!;
    // A problem of the whole plan comes before that of a single step. Without a plan the result is
    // also undefined, so it doesn't promise that the server will agree.
    return plan?.problem ?? plan?.steps.find(({ fails }) => fails !== undefined)?.fails;
}

/** Functions that remove the message about the last attempt, by tab. */
const told = new Map<string, () => void>();

/** Shows the statements and runs them if the user confirms. Returns whether the table is now as designed. */
export async function saveDesign(tab: string): Promise<boolean> {
    // The open cell comes first, so that its text is part of the draft that the checks below look
    // at.
    if (!finishField(tab) || designIn(tab)!.saving) {
        return false;
    }
    told.get(tab)?.();
    // An unchanged design counts as saved, without a plan or a question.
    if (!isChanged(designIn(tab)!)) {
        return true;
    }
    if (showMissing(tab)) {
        return false;
    }
    if (foretold(tab) !== undefined) {
        // The cause of the problem may have been fixed in the meantime, or it may be a change that someone else has made.
        changeDesign(tab, { plan: undefined });
        await refreshDesign(tab);
        // News from the refresh means that the user should read it before anything is saved.
        if (!designIn(tab) || designIn(tab)!.news !== undefined) {
            return false;
        }
    }
    // Remembers which draft was asked for. After planning, `finishField` runs before the
    // comparison, so a text applied only then also counts as an edit.
    const { draft: asked } = designIn(tab)!;
    await planDesign(tab);
    const design = designIn(tab);
    if (!design) {
        return false;
    }
    const { draft, plan } = design;
    const why = foretold(tab);
    if (why !== undefined) {
        told.set(tab, tell(why, { failed: true }));
    }
    const refuseOther = (): false => {
        told.set(tab, tell("Nothing was saved, because the design has changed since. Save it again.", { failed: true }));
        return false;
    };
    // A question would interrupt the user's typing.
    if (design.field || !finishField(tab) || designIn(tab)!.draft !== asked) {
        return refuseOther();
    }
    // Stops if the plan was made for another draft, if the server would refuse it, or if there is
    // nothing to run.
    if (plan?.of !== draft || why !== undefined || plan.steps.length === 0) {
        return false;
    }
    const answer = await ask(questionOf(tab, plan.steps));
    // Only the statements that were shown may run.
    return answer === "save" && designIn(tab) !== undefined && (designIn(tab)!.draft === draft ? run(tab, plan.steps) : refuseOther());
}
