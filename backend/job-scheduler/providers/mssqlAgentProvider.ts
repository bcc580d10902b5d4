/*
 * Reads the Agent's jobs, history, alerts, operators and proxies into the app's own types, and
 * runs the planned calls that change them. Reading goes through `ask` with a question from
 * `agentQueries`, whose rows are then converted by field tables and small row readers. Writing
 * goes through the session: `callAll` puts calls into a transaction where needed, and `call` turns
 * a bad return value into an error. `save` joins both ways: it compares the job with the one
 * known, runs the calls and reads the result. Several additional questions pass through
 * `ifAllowed`, so a login with few rights still gets part of the answer.
 */
import { isDeepStrictEqual } from "node:util";
import { quotedName } from "../../../language/sqlNames.ts";
import { StatementError, type BackendSession } from "../../sessions/backendSession.ts";
import { callStatement, type AgentCall } from "../mssql/agentCalls.ts";
import {
    alertFields,
    jobFields,
    operatorFields,
    proxyFields,
    readFields,
    scheduleFields,
    stepFields,
    UntoldColumn,
    type AgentRow,
} from "../mssql/agentFields.ts";
import { readAgentDuration, readAgentMoment } from "../mssql/agentJobsDateUtils.ts";
import { agentQueries } from "../mssql/agentQueries.ts";
import { isRefusedRight, momentIn, numberIn, queryAgent, type AgentQuestion, type AskAgent } from "../mssql/agentRows.ts";
import { OUTCOME } from "../mssql/constants.ts";
import type { JobSave, SavedJob } from "../requests.ts";
import type { JobOffers } from "../types/agentPropertyTypes.ts";
import type { Alert } from "../types/alertTypes.ts";
import type { JobHistory } from "../types/historyTypes.ts";
import type { JobDefinition, JobList, ListedJob } from "../types/jobTypes.ts";
import type { Operator } from "../types/operatorTypes.ts";
import type { Proxy } from "../types/proxyTypes.ts";
import type { Schedule } from "../types/scheduleTypes.ts";

/** The longest history that is read. Older runs are left out. */
const mostEntries = 2000;
/** In milliseconds. */
const rollbackPatience = 10_000;
/** The engine editions without an Agent. Jobs can be created in Express, but they never run. */
const withoutAgent: Partial<Record<number, string>> = {
    4: "SQL Server Express has no SQL Server Agent, so there are no jobs.",
    5: "Azure SQL Database has no SQL Server Agent, so there are no jobs. Elastic jobs are stored elsewhere.",
};
/** States of a running job in `sp_help_job`: executing, waiting for a thread, between retries, finishing. */
const runningStates = new Set([1, 2, 3, 7]);

/**
 * Joins the two columns in which the Agent keeps a moment, such as `run_date` and `run_time` for
 * the name `run`. The result may be undefined; callers then leave out the field or the whole
 * entry.
 */
const dateAndTime = (row: AgentRow, name: string): string | undefined =>
    readAgentMoment(numberIn(row, `${name}_date`), numberIn(row, `${name}_time`));

/**
 * The id becomes the key, so a schedule from the server has a key of digits only. The job plan
 * recognises existing schedules by that and attaches them instead of adding new ones.
 */
function scheduleIn(row: AgentRow): Schedule {
    const next = dateAndTime(row, "next_run");
    return {
        key: row["schedule_id"]!,
        ...readFields(scheduleFields, row),
        jobs: numberIn(row, "job_count"),
        ...(next !== undefined && { next }),
    };
}

/**
 * If `schedules` is undefined, they couldn't be read and the field is left out. An empty list
 * means that the job has none.
 */
function jobIn(row: AgentRow, schedules: Schedule[] | undefined): ListedJob {
    const lastRun = dateAndTime(row, "last_run");
    const nextRun = momentIn(row, "next_scheduled_run_date") ?? dateAndTime(row, "next_run");
    const since = momentIn(row, "start_execution_date");
    // Either sign is enough: a start without a stop, or one of the running states.
    const isRunning =
        (since !== undefined && momentIn(row, "stop_execution_date") === undefined)
        || runningStates.has(numberIn(row, "current_execution_status"));
    // The current step comes as text that starts with its number: `parseInt` takes 2 from `2
    // (Load)`. A missing text gives NaN, which becomes 0, and a step of 0 is left out below.
    const [lastStep, step] = [numberIn(row, "last_executed_step_id"), parseInt(row["current_execution_step"] ?? "", 10) || 0];
    return {
        id: row["job_id"]!,
        name: row["name"]!,
        enabled: row["enabled"] === "1",
        ...(lastRun !== undefined && {
            lastRun,
            outcome: numberIn(row, "last_run_outcome"),
            ...(row["last_run_duration"] && { took: readAgentDuration(numberIn(row, "last_run_duration")) }),
        }),
        ...(nextRun !== undefined && { nextRun }),
        ...(isRunning && {
            running: { ...(since !== undefined && { since }), ...(lastStep > 0 && { lastStep }), ...(step > 0 && { step }) },
        }),
        ...(row["has_step"] && { stepCount: numberIn(row, "has_step") }),
        ...(schedules && { schedules }),
    };
}

/** Undefined if the login isn't allowed to see it. */
async function ifAllowed<Answer>(answer: Promise<Answer>): Promise<Answer | undefined> {
    try {
        // Without `await` here, a rejected promise would leave the function without reaching the
        // catch block.
        return await answer;
    } catch (error) {
        // Any error of the statement counts as not allowed, not just a refused right. Other errors
        // are passed on.
        if (error instanceof StatementError || error instanceof UntoldColumn) {
            return undefined;
        }
        throw error;
    }
}

/**
 * The login is quoted in all three places, since a name such as `SHOP\anna` isn't valid as a bare
 * identifier. The text is only handed out with the job list, not run here.
 */
const grantFor = (login: string): string =>
    `USE msdb;\nCREATE USER ${quotedName("mssql", login)} FOR LOGIN ${quotedName("mssql", login)};\nALTER ROLE SQLAgentReaderRole ADD MEMBER ${quotedName("mssql", login)};`;

/** If a job notifies nobody, the procedure still names an operator: "(unknown)", in the server's language. */
const withoutUnknown = (row: AgentRow): AgentRow =>
    Object.fromEntries(
        Object.entries(row).map(([column, value]) => {
            // For `notify_email_operator` the way is `email`, and its level is in
            // `notify_level_email`. The name is emptied only if that level is 0 and the name is in
            // parentheses, so an ordinary name stays even if nobody is notified. Other columns
            // pass unchanged.
            const [, way] = /^notify_(\w+)_operator$/.exec(column) ?? [];
            return [column, way && row[`notify_level_${way}`] === "0" && /^\(.*\)$/.test(value ?? "") ? "" : value];
        }),
    );

/**
 * Undefined if there is no such job: `read` turns that into `JobGone`, `save` into the answer that
 * the job has changed. Steps get their number on the server as their key, which the job plan
 * converts back when it names a step to change or delete.
 */
async function readJob(ask: AskAgent, id: string): Promise<JobDefinition | undefined> {
    const [own] = await ask(agentQueries.job, id);
    if (!own) {
        return undefined;
    }
    const [steps, schedules] = [await ask(agentQueries.steps, id), await ask(agentQueries.schedules, id)];
    return {
        ...readFields(jobFields, withoutUnknown(own)),
        steps: steps.map((row) => ({ key: row["step_id"]!, ...readFields(stepFields, row) })),
        schedules: schedules.map(scheduleIn),
    };
}

/** Runs one call. The procedures always report a failure, but not always its reason. */
async function call(session: BackendSession, one: AgentCall): Promise<void> {
    const { results } = await queryAgent(session, callStatement(one));
    // The return value is taken from the first cell of the last result, so results that the
    // procedure itself produces may come before it. If there is no result or no row, this is
    // undefined and counts as a failure.
    const returned = results.at(-1)?.rows[0]?.[0];
    if (returned !== "0") {
        throw new StatementError({
            severity: "error",
            text: `The server refused ${one.procedure} without a reason (${String(returned)}).`,
        });
    }
}

/**
 * Runs all calls or none. `isCurrent` is checked in the same transaction; if it returns false, nothing is called and the result is false.
 */
async function callAll(session: BackendSession, calls: readonly AgentCall[], isCurrent?: () => Promise<boolean>): Promise<boolean> {
    // With one call and no check there is nothing to hold together. One call with a check still
    // needs the transaction, since both have to happen in it.
    if (calls.length === 1 && !isCurrent) {
        await call(session, calls[0]!);
        return true;
    }
    // Becomes true only after the commit was answered, so a failed call, a failed commit and a
    // check that returns false all lead to the rollback.
    let isDone = false;
    try {
        // Inside the try block, since the transaction may be open even if the answer is lost.
        await queryAgent(session, "BEGIN TRANSACTION");
        // Checked before the first call, since the calls may change the version themselves.
        if (!isCurrent || (await isCurrent())) {
            for (const one of calls) {
                await call(session, one);
            }
            await queryAgent(session, "COMMIT TRANSACTION");
            isDone = true;
        }
        return isDone;
    } finally {
        if (!isDone) {
            // If the session is lost, the server rolls back by itself.
            await session
                .query("IF @@TRANCOUNT > 0 ROLLBACK TRANSACTION", { signal: AbortSignal.timeout(rollbackPatience) })
                .catch(() => session.close());
        }
    }
}

/** Leaves out the times of the next runs, which change by themselves. */
const withoutRuns = (job: JobDefinition): JobDefinition => ({
    ...job,
    schedules: job.schedules.map((schedule) => ({ ...schedule, next: "" })),
});

/**
 * A question that was refused arrives as undefined and gives an empty list.
 */
const namesIn = (rows: AgentRow[] | undefined): string[] => (rows ?? []).map((row) => row["name"]!);

/** The values of a column in the rows of one proxy. */
const ofProxy = (rows: AgentRow[] | undefined, id: string | undefined, column: string): string[] =>
    (rows ?? []).filter((row) => row["proxy_id"] === id).map((row) => row[column]!);

/** The window recognises the error by its name. */
export class JobGone extends Error {
    override readonly name = "JobGone";
}

export const mssqlAgentProvider = {
    async list(ask: AskAgent): Promise<JobList> {
        const [server = {}] = await ask(agentQueries.server);
        // Editions 4 and 5 end here with their reason, before any question about jobs is sent.
        const why = withoutAgent[numberIn(server, "engine_edition")];
        if (why !== undefined) {
            throw new Error(why);
        }
        // Takes `+02:00` from a time that ends in ` +02:00`. Without an offset at the end, the
        // result is an empty text.
        const [, offset = ""] = / ([-+]\d\d:\d\d)$/.exec(server["server_time"] ?? "") ?? [];
        const list = { now: momentIn(server, "server_time")!, offset };
        let rows: AgentRow[];
        try {
            rows = await ask(agentQueries.jobs);
        } catch (error) {
            // A refused right is an answer, not an error: the list is empty, and `grant` holds the
            // statements that would give the login access.
            if (isRefusedRight(error)) {
                return { ...list, jobs: [], grant: grantFor(server["login_name"] ?? "") };
            }
            throw error;
        }
        // If the question isn't allowed, the set is empty and `isAgentRunning` is left out below,
        // which keeps "unknown" apart from "stopped".
        const states = new Set((await ifAllowed(ask(agentQueries.agent)))?.map((row) => row["status_desc"]));
        // One question covers the schedules of all jobs, and `schedulesOf` picks those of one job.
        // If it was refused, each job gets undefined instead of an empty list.
        const schedules = await ifAllowed(ask(agentQueries.allSchedules));
        const schedulesOf = (id: string | undefined): Schedule[] | undefined =>
            schedules?.filter((row) => row["job_id"] === id).map(scheduleIn);
        // A job that runs on several servers has a row for each of them, the latest run first.
        const first = new Map(rows.toReversed().map((row) => [row["job_id"], row]));
        // The map keeps the row that was set last, so it is filled backwards. Rows A1, A2, B1 are
        // set as B1, A2, A1, which leaves B1, A1; the second reversal restores the order A1, B1.
        return {
            ...list,
            ...(states.has("Running") ? { isAgentRunning: true } : states.has("Stopped") ? { isAgentRunning: false } : {}),
            jobs: [...first.values()].toReversed().map((row) => jobIn(row, schedulesOf(row["job_id"]))),
        };
    },

    async history(ask: AskAgent, job: string): Promise<JobHistory> {
        const rows = await ask(agentQueries.history, job);
        // With 2001 rows `isCut` is true and the last row is left out.
        return {
            isCut: rows.length > mostEntries,
            entries: rows.slice(0, mostEntries).flatMap((row) => {
                // A row without a start is skipped, so there may be fewer than 2000 entries even
                // if the history is cut.
                const started = dateAndTime(row, "run");
                const code = numberIn(row, "sql_message_id");
                return started === undefined
                    ? []
                    : [
                          {
                              id: numberIn(row, "instance_id"),
                              step: numberIn(row, "step_id"),
                              name: row["step_name"] ?? "",
                              outcome: Number(row["run_status"] ?? OUTCOME.unknown),
                              started,
                              took: readAgentDuration(numberIn(row, "run_duration")),
                              message: row["message"] ?? "",
                              ...(code > 0 && { code }),
                          },
                      ];
            }),
        };
    },

    async read(ask: AskAgent, id: string): Promise<JobDefinition> {
        const job = await readJob(ask, id);
        if (!job) {
            throw new JobGone("This job no longer exists.");
        }
        return job;
    },

    schedules: async (ask: AskAgent): Promise<Schedule[]> => (await ask(agentQueries.schedulesThere)).map(scheduleIn),

    // Each list is read by itself, so one that the login can't see is empty while the others are
    // still offered. The other methods are called through the provider's name, so this one works
    // without `this`.
    async offers(ask: AskAgent): Promise<JobOffers> {
        return {
            operators: namesIn(await ifAllowed(ask(agentQueries.operators))),
            categories: namesIn(await ifAllowed(ask(agentQueries.categories))),
            proxies: (await ifAllowed(mssqlAgentProvider.proxies(ask))) ?? [],
            schedules: (await ifAllowed(mssqlAgentProvider.schedules(ask))) ?? [],
        };
    },

    // `known` is the job as it was read before, or undefined for a new one. "changed" means that
    // no call has taken effect, "unread" that the job is saved but couldn't be read back. If a
    // call fails, the error is thrown and nothing is saved.
    async save(session: BackendSession, ask: AskAgent, known: SavedJob | undefined, calls: readonly AgentCall[]): Promise<JobSave> {
        if (known) {
            const versionNow = async (question: AgentQuestion): Promise<string | undefined> =>
                (await ifAllowed(ask(question, known.id)))?.[0]?.["version_number"];
            // Read before the job. A change made after this point shows up either in the job or in
            // the version checked later. The other way round, a change between the two reads would
            // go unnoticed.
            const version = await versionNow(agentQueries.version);
            const job = await readJob(ask, known.id);
            // `withoutRuns` gives each schedule the same `next`, whether it had one or not, so a
            // schedule that has just run out doesn't count as changed.
            const isSame = job !== undefined && isDeepStrictEqual(withoutRuns(job), withoutRuns(known.job));
            // Calls refer to steps by number, so nobody may add or delete one in between.
            const isCurrent = async (): Promise<boolean> => (await versionNow(agentQueries.lockedVersion)) === version;
            // A job that differs ends the save before a transaction is opened. If the login can't
            // read the version, the calls run without the second check.
            if (!isSame || !(await callAll(session, calls, version === undefined ? undefined : isCurrent))) {
                // If the job was the same but its version wasn't, it has been changed in the
                // meantime and is read again. Otherwise the answer holds what was just read, or
                // undefined if the job is gone.
                return { is: "changed", job: isSame ? await readJob(ask, known.id) : job };
            }
        } else {
            await callAll(session, calls);
        }
        // From here on the job is saved, whatever else fails.
        let id = known?.id;
        // An error thrown from here would look like a failed save, and another try would create a
        // new job twice. So it becomes an answer of its own.
        try {
            // A known job keeps its id even if it is renamed. The id of a new one is found by
            // name, so the first call has to be the one that adds the job and carries `job_name`.
            // If no row comes back, the id is empty and the "unread" answer leaves it out.
            id ??= (await ask(agentQueries.idOf, String(calls[0]!.values["job_name"])))[0]?.["job_id"] ?? "";
            return { is: "saved", id, job: await mssqlAgentProvider.read(ask, id) };
        } catch (error) {
            return { is: "unread", why: (error as Error).message, ...(id && { id }) };
        }
    },

    // Runs all calls or none, as `save` does, but without comparing anything with the server
    // first.
    async call(session: BackendSession, calls: readonly AgentCall[]): Promise<void> {
        await callAll(session, calls);
    },

    async alerts(ask: AskAgent): Promise<Alert[]> {
        // The alerts themselves are required, so a refusal is thrown. If only the notifications
        // are refused, the alerts are still returned, with empty lists.
        const [alerts, notifications] = [await ask(agentQueries.alerts), await ifAllowed(ask(agentQueries.notifications))];
        return alerts.map((row) => {
            const last = dateAndTime(row, "last_occurrence");
            return {
                ...readFields(alertFields, row),
                notifications: (notifications ?? [])
                    .filter((other) => other["alert_id"] === row["id"])
                    .map((other) => ({ operator: other["operator_name"]!, method: numberIn(other, "notification_method") })),
                count: numberIn(row, "occurrence_count"),
                ...(last !== undefined && { last }),
            };
        });
    },

    operators: async (ask: AskAgent): Promise<Operator[]> =>
        (await ask(agentQueries.operators)).map((row) => readFields(operatorFields, row)),

    async proxies(ask: AskAgent): Promise<Proxy[]> {
        // A refusal here is thrown, and `offers` turns it into an empty list. Refused subsystems
        // or logins only leave those lists of each proxy empty.
        const proxies = await ask(agentQueries.proxies);
        const subsystems = await ifAllowed(ask(agentQueries.proxySubsystems));
        const logins = await ifAllowed(ask(agentQueries.proxyLogins));
        return proxies.map((row) => ({
            id: numberIn(row, "proxy_id"),
            // The procedure returns the account of the credential, not its name.
            ...readFields(proxyFields, { credential_name: row["credential_identity"] ?? "", ...row }),
            subsystems: ofProxy(subsystems, row["proxy_id"], "subsystem"),
            logins: ofProxy(logins, row["proxy_id"], "login_name"),
        }));
    },
};
