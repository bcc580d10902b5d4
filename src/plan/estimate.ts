/*
 * Asks the server for estimated plans and puts them into plan tabs. `showEstimate` takes the
 * statements from a script, while `renewEstimate` repeats those stored with an open plan. Both go
 * through `estimate`, which sends one request after the other and collects plans and problems side
 * by side, so an error message for one statement doesn't lose the plans of the others. Once the
 * answers are there, both look up the tab again, because it may have been closed in the meantime.
 */
import { EXECUTION_PLAN_CHANNELS, type ExecutionPlanRequests } from "../../backend/execution-plan/requests.ts";
import type { RunStep } from "../../language/console/consoleRun.ts";
import { backend } from "../backend/index.ts";
import type { ScriptNow } from "../editor/editing.ts";
import { openModelOf } from "../editor/scriptModels.ts";
import { goToPart } from "../editor/shownScripts.ts";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { sessionOf } from "../sessions/sessionStore.ts";
import { titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { haveSession, stepsOf, tellFailure } from "../tabs/script/runningScript.ts";
import type { ScriptState } from "../tabs/script/scriptTab.tsx";
import { focusContent } from "../workspace/focus.ts";
import { opensLater } from "../workspace/openLater.ts";
import type { WrittenPlan } from "./planDocument.ts";
import { openPlans, planOf, setPlans } from "./planStore.ts";
import type { PlanState } from "./planTab.tsx";

const requests = backend.client<ExecutionPlanRequests>(EXECUTION_PLAN_CHANNELS);

interface Problem {
    text: string;
    step: Pick<RunStep, "offsetOf" | "text">;
    /**
     * Counted within the statement's text; the step's `offsetOf` turns it into a place in the
     * script.
     */
    place?: { from: number; to: number };
}

/** Asks for the plans of several statements, one after the other. A toast lets the user cancel. */
async function estimate(
    scriptId: string,
    steps: Pick<RunStep, "text" | "offsetOf">[],
): Promise<{ plans: WrittenPlan[]; problems: Problem[] }> {
    const plans: WrittenPlan[] = [];
    const problems: Problem[] = [];
    let isCancelled = false;
    // Declared outside the loop so that the toast's cancel action reaches the request that is
    // under way.
    let asked: ReturnType<typeof requests.estimate> | undefined;
    const work = tellWork("Waiting for the server's plan", () => {
        isCancelled = true;
        asked?.cancel();
        focusContent();
    });
    try {
        for (const [at, step] of steps.entries()) {
            asked = requests.estimate(scriptId, step.text);
            const { plans: own, messages } = await asked;
            // An answer can still arrive after the user has cancelled. Plans from earlier
            // statements are dropped too, and with two empty lists the callers neither change a
            // tab nor report a problem.
            if (isCancelled) {
                return { plans: [], problems: [] };
            }
            // One statement can have several plans. Each keeps the statement's text, from which
            // `renewEstimate` asks again.
            plans.push(...own.map((raw) => ({ raw, sql: step.text })));
            const error = messages.find(({ severity }) => severity === "error");
            if (error) {
                problems.push({ text: error.text, step, place: error.place });
            }
            work.update("Waiting for the server's plans", (at + 1) / steps.length);
        }
    } finally {
        // Also reached when a request fails or the user cancels, so the toast doesn't stay.
        work.end();
    }
    return { plans, problems };
}

/** Shows the estimated plan of the selection, or of the statement at the cursor. Nothing is run. */
export async function showEstimate(tabId: string, state: ScriptState, now: ScriptNow | undefined): Promise<void> {
    const openNow = opensLater();
    try {
        const steps = (await stepsOf(tabId, state, "batch", now))?.filter(({ message, text }) => !message && text.trim() !== "");
        if (!steps || !(await haveSession(tabId, state, "ask for the plan"))) {
            return;
        }
        const { plans, problems } = await estimate(tabId, steps);
        const [problem] = problems;
        const tab = useWorkspaceStore.getState().getTab(tabId);
        if (!tab) {
            return;
        }
        if (plans.length > 0) {
            // A plan can only come from a step that was asked for, so there is a first one here.
            // Its line is used even if that statement itself has no plan.
            const start = openModelOf(tabId)?.getPositionAt(steps[0]!.span.start).lineNumber;
            const next: Omit<PlanState, "view"> = {
                source: titleOf(tab),
                origin: "estimated",
                connection: state.connection,
                script: tabId,
                line: start,
                at: Date.now(),
            };
            openNow(() => openPlans(plans, next, (other) => other.origin === "estimated" && other.script === tabId));
        } else if (problem?.place) {
            goToPart(tabId, problem.step.offsetOf(problem.place.from), problem.step.offsetOf(problem.place.to));
        }
        if (problem) {
            // If 1 of 3 statements failed, the message starts with "1 of 3 statements have no
            // plan." Without any plan, the first error's text is enough.
            const others = plans.length > 0 ? `${problems.length} of ${steps.length} statements have no plan. ` : "";
            tell(`${others}${problem.text}`, { failed: true });
        }
    } catch (error) {
        tellFailure(tabId, error as Error);
    }
}

/** Asks for the plans of the same statements again, for example after creating an index or updating statistics. */
export async function renewEstimate(id: string, state: PlanState): Promise<void> {
    // Compared by identity after the wait, to notice that the tab's plans were replaced meanwhile.
    const before = planOf(id)?.written;
    // Plans of the same statement repeat its text, so the set asks for it only once. Plans without
    // a text can't be renewed.
    const statements = [...new Set((before ?? []).map(({ sql }) => sql ?? ""))].filter((sql) => sql !== "");
    try {
        const { plans, problems } = await estimate(
            state.script!,
            statements.map((text) => ({ text, offsetOf: (place) => place })),
        );
        const tab = useWorkspaceStore.getState().getTab(id);
        if (!tab || planOf(id)?.written !== before) {
            // The tab has been closed, or now shows the plan of another statement.
            return;
        }
        // If no plan comes back, the old ones stay in the tab and only the first problem is told.
        if (plans.length > 0) {
            // The script may have a different connection by now, and the plan came from its session.
            const connection = sessionOf(state.script!).state.connection ?? state.connection;
            // Starts from the tab's present state, not from `state`, which may be outdated after
            // the wait. `operator` is cleared because a value from the old plans needn't fit the
            // new ones.
            setPlans(id, { ...(tab.state as PlanState), connection, at: Date.now(), operator: undefined }, plans);
        }
        if (problems[0]) {
            tell(problems[0].text, { failed: true });
        }
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
