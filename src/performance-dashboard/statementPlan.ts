/*
 * Gets the plan of a statement and opens it. showPlan is the entry: for "mssql" it fetches a
 * stored plan by the statement's id, and for other engines estimate opens a session, has the
 * statement planned there and ends the session. Both ways share one abort signal, which the notice
 * about the running work triggers, and errors from both end up as a message in showPlan unless the
 * work was stopped.
 */
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { EXECUTION_PLAN_CHANNELS, type ExecutionPlanRequests } from "../../backend/execution-plan/requests.ts";
import { cutMark, type DearStatement } from "../../backend/performance-dashboard/requests.ts";
import { backend } from "../backend/index.ts";
import { tell, tellWork } from "../pieces/toasts.tsx";
import type { WrittenPlan } from "../plan/planDocument.ts";
import { openPlans } from "../plan/planStore.ts";
import { createExplorerExecutionId, endExecution } from "../sessions/executeQueryV2.ts";
import { connectSession, sessionOf } from "../sessions/sessionStore.ts";
import { opensLater } from "../workspace/openLater.ts";
import { performanceRequests } from "./performanceStore.ts";

const planRequests = backend.client<ExecutionPlanRequests>(EXECUTION_PLAN_CHANNELS);

/**
 * MariaDB doesn't store the original text of a statement, nor does MySQL if it was cancelled. With a number in place of each value, the
 * statement still has a plan. The server adds a space after SUM and the like, but doesn't accept it.
 */
export const withNumbers = (text: string): string =>
    text
        .replace(/\(\s*\.\.\.\s*\)/g, "(1)")
        .replace(/, \.\.\./g, ", 1")
        .replace(/\?/g, "1")
        .replace(/(\w) \(/g, "$1(");

/** Asks in a separate session, in the database in which the statement ran. */
async function estimate(
    { id, engine }: SavedConnection,
    { text, sample, database }: DearStatement,
    signal: AbortSignal,
): Promise<WrittenPlan[]> {
    // A cut text has lost its end and can't be planned. This doesn't matter if there is a sample,
    // which takes precedence below.
    if (sample === undefined && text.endsWith(cutMark)) {
        throw new Error("The server only keeps the beginning of long statements. Get the plan in a script, with the complete text.");
    }
    // For example, "WHERE `n` IN (...) LIMIT ?" is sent as "WHERE `n` IN(1) LIMIT 1".
    const sql = sample ?? (engine === "mysql" ? withNumbers(text) : text);
    const session = createExplorerExecutionId();
    try {
        // A failed connection is reported by the result, and the reason is then read from the
        // session's state.
        if (!(await connectSession(session, id, database))) {
            throw new Error(sessionOf(session).state.why ?? "The connection could not be opened.");
        }
        // The work may have been stopped while the session was being opened. A listener added to
        // an already aborted signal is never called, so the request would run on without this
        // check.
        signal.throwIfAborted();
        const asked = planRequests.estimate(session, sql);
        signal.addEventListener("abort", () => asked.cancel());
        const { plans, messages } = await asked;
        const error = messages.find(({ severity }) => severity === "error");
        // Has to come before the general check for missing plans, which would otherwise report the
        // server's raw text.
        if (error && /no parameter \$\d/.test(error.text)) {
            throw new Error(
                "PostgreSQL can only plan a statement without its values since version 16. Get the plan in a script, with real values.",
            );
        }
        // An error alone doesn't discard plans: if any came with it, they are still returned.
        if (plans.length === 0) {
            throw new Error(`The server has no plan for this statement${error ? `: ${error.text}` : "."}`);
        }
        // Each plan is kept with the text that was actually sent, which may be the sample or
        // contain filled-in numbers.
        return plans.map((raw) => ({ raw, sql }));
    } finally {
        // Runs after success, failure and stopping alike, and isn't awaited, so the plans don't
        // have to wait for it.
        void endExecution(session);
    }
}

/** SQL Server returns the plan that it has stored. The others return how they would run the statement now. */
export async function showPlan(connection: SavedConnection, statement: DearStatement): Promise<void> {
    const openNow = opensLater();
    const stopped = new AbortController();
    const work = tellWork("Waiting for the server's plan", () => stopped.abort());
    try {
        let plans: WrittenPlan[];
        if (connection.engine === "mssql") {
            const asked = performanceRequests.keptPlan(connection.id, statement.id);
            stopped.signal.addEventListener("abort", () => asked.cancel());
            const raw = await asked;
            if (raw === undefined) {
                throw new Error("The server no longer has a plan for this statement.");
            }
            plans = [{ raw, sql: statement.text }];
        } else {
            plans = await estimate(connection, statement, stopped.signal);
        }
        // Stopping can also come too late to prevent the answer; the plans are then dropped.
        if (!stopped.signal.aborted) {
            const source = statement.text.replace(/\s+/g, " ").slice(0, 60);
            openNow(() => openPlans(plans, { source, origin: "estimated", connection: connection.id, at: Date.now() }));
        }
    } catch (error) {
        // Once stopped, a rejection is the expected outcome, such as the one from throwIfAborted,
        // and isn't shown as a failure.
        if (!stopped.signal.aborted) {
            tell((error as Error).message, { failed: true });
        }
    } finally {
        work.end();
    }
}
