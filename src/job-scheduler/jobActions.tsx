/*
 * Carries out what a user does to a listed job: switching, starting, stopping and deleting it.
 * Each action passes its request to `doAndRead`, which turns a failure into a message and a false
 * result, then has the list read again. Stopping and deleting ask first, while switching offers a
 * way back afterwards.
 */
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { callText, type AgentCall } from "../../backend/job-scheduler/mssql/agentCalls.ts";
import type { ListedJob } from "../../backend/job-scheduler/types/jobTypes.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { agentRequests, readJobs } from "./agentStore.ts";

/** Runs an action on the Agent, reports a failure, and refreshes the list of jobs. */
export async function doAndRead(connection: string, what: string, act: () => Promise<unknown>): Promise<boolean> {
    try {
        // `act` is called inside the `try`, so an error thrown before it returns a promise is
        // reported as well.
        await act();
        return true;
    } catch (error) {
        tell(`${what}: ${(error as Error).message}`, { failed: true });
        return false;
    } finally {
        // Runs after a failure too, when the list may be just as outdated. It isn't awaited, so
        // callers continue before the new list has arrived.
        void readJobs(connection, false);
    }
}

export async function switchJob(connection: string, { id, name }: Pick<ListedJob, "id" | "name">, isOn: boolean): Promise<void> {
    // When the change is undone, another job may have the name, here or on the server that the connection leads to by then.
    const call: AgentCall = { does: "change", procedure: "sp_update_job", values: { job_id: id, enabled: Number(isOn) } };
    const word = isOn ? "on" : "off";
    const isDone = await doAndRead(connection, `${name} could not be switched ${word}`, () => agentRequests.change(connection, [call]));
    if (isDone) {
        // The way back is this same function with the opposite state, so it reports its own result
        // and offers a switch back in turn.
        tell(`${name} has been switched ${word}.`, {
            action: { label: `Switch it ${isOn ? "off" : "on"} again`, run: () => void switchJob(connection, { id, name }, !isOn) },
        });
    }
}

export async function startJob(connection: string, { name }: ListedJob, step?: string): Promise<void> {
    if (await doAndRead(connection, `${name} could not be started`, () => agentRequests.start(connection, name, step))) {
        tell(`${name} has been started.`);
    }
}

export async function stopJob({ id, name: server }: SavedConnection, { name, running }: ListedJob): Promise<void> {
    const answer = await ask({
        title: `Stop ${name} on ${server}?`,
        text: `${running?.step ? `Step ${running.step} is running. ` : ""}Unfinished work is lost or rolled back, depending on the step.`,
        sql: callText({ does: "change", procedure: "sp_stop_job", values: { job_name: name } }),
        stay: "Let it run",
        choices: [{ id: "stop", label: `Stop ${name}`, kind: "danger" }],
    });
    // There is only one choice, so any answer means yes. The SQL in the question is only shown;
    // the request itself goes through `agentRequests.stop`.
    if (answer) {
        await doAndRead(id, `${name} could not be stopped`, () => agentRequests.stop(id, name));
    }
}

export async function deleteJob({ id, name: server }: SavedConnection, { name }: ListedJob): Promise<void> {
    // The same call is shown in the question and sent. The 0 must be given, since the procedure
    // otherwise also deletes schedules that no other job uses, against what the question promises.
    const call: AgentCall = { does: "drop", procedure: "sp_delete_job", values: { job_name: name, delete_unused_schedule: 0 } };
    const answer = await ask({
        title: `Delete ${name} from ${server}?`,
        text: "This also deletes its steps and its history. Its schedules stay for other jobs.",
        sql: callText(call),
        stay: "Keep it",
        choices: [{ id: "delete", label: `Delete ${name}`, kind: "danger" }],
    });
    if (answer) {
        await doAndRead(id, `${name} could not be deleted`, () => agentRequests.change(id, [call]));
    }
}
