// The names of the Agent's fields, in its tables and in the parameters of the procedures that change them.
import type { Alert } from "../types/alertTypes.ts";
import type { JobDefinition, JobStep } from "../types/jobTypes.ts";
import type { Operator } from "../types/operatorTypes.ts";
import type { Proxy } from "../types/proxyTypes.ts";
import type { Schedule } from "../types/scheduleTypes.ts";

/** A row's values by column name. NULL is an empty text. */
export type AgentRow = Partial<Record<string, string>>;

type Value = string | number | boolean;

export interface AgentField {
    is: "text" | "number" | "flag";
    column: string;
    /** The column's name unless given. */
    parameter?: string;
    /** In characters. The procedures cut off longer texts without a warning. */
    longest?: number;
}

export type AgentFields<Thing> = { [Name in keyof Thing]: AgentField };

const text = (column: string, longest?: number, parameter = column): AgentField => ({
    is: "text",
    column,
    parameter,
    ...(longest !== undefined && { longest }),
});
const number = (column: string, parameter = column): AgentField => ({ is: "number", column, parameter });
const flag = (column: string): AgentField => ({ is: "flag", column });

export const stepFields: AgentFields<Omit<JobStep, "key">> = {
    name: text("step_name", 128),
    subsystem: text("subsystem", 40),
    command: text("command"),
    database: text("database_name", 128),
    databaseUser: text("database_user_name", 128),
    onSuccess: number("on_success_action"),
    onSuccessStep: text("on_success_step_id"),
    onFailure: number("on_fail_action"),
    onFailureStep: text("on_fail_step_id"),
    retries: number("retry_attempts"),
    retryInterval: number("retry_interval"),
    successCode: number("cmdexec_success_code"),
    outputFile: text("output_file_name", 200),
    flags: number("flags"),
    proxy: number("proxy_id"),
};

export const scheduleFields: AgentFields<Omit<Schedule, "key" | "jobs" | "next">> = {
    name: text("schedule_name", 128, "name"),
    enabled: flag("enabled"),
    type: number("freq_type"),
    interval: number("freq_interval"),
    subdayType: number("freq_subday_type"),
    subdayInterval: number("freq_subday_interval"),
    relativeInterval: number("freq_relative_interval"),
    recurrence: number("freq_recurrence_factor"),
    startDate: number("active_start_date"),
    endDate: number("active_end_date"),
    startTime: number("active_start_time"),
    endTime: number("active_end_time"),
};

export const jobFields: AgentFields<Omit<JobDefinition, "steps" | "schedules">> = {
    name: text("name", 128, "job_name"),
    enabled: flag("enabled"),
    description: text("description", 512),
    category: text("category", 128, "category_name"),
    owner: text("owner", 128, "owner_login_name"),
    startStep: text("start_step_id"),
    deleteLevel: number("delete_level"),
    eventLogLevel: number("notify_level_eventlog"),
    emailLevel: number("notify_level_email"),
    emailOperator: text("notify_email_operator", 128, "notify_email_operator_name"),
    pageLevel: number("notify_level_page"),
    pageOperator: text("notify_page_operator", 128, "notify_page_operator_name"),
    netSendLevel: number("notify_level_netsend"),
    netSendOperator: text("notify_netsend_operator", 128, "notify_netsend_operator_name"),
};

export const operatorFields: AgentFields<Operator> = {
    name: text("name", 128),
    enabled: flag("enabled"),
    email: text("email_address", 100),
    pager: text("pager_address", 100),
    pagerDays: number("pager_days"),
};

export const alertFields: AgentFields<Omit<Alert, "notifications" | "count" | "last">> = {
    name: text("name", 128),
    enabled: flag("enabled"),
    message: number("message_id"),
    severity: number("severity"),
    condition: text("performance_condition", 512),
    database: text("database_name", 128),
    keyword: text("event_description_keyword", 100),
    delay: number("delay_between_responses"),
    job: text("job_name", 128),
};

export const proxyFields: AgentFields<Pick<Proxy, "name" | "enabled" | "credential" | "description">> = {
    name: text("name", 128, "proxy_name"),
    enabled: flag("enabled"),
    credential: text("credential_name", 128),
    description: text("description", 512),
};

/** A column that the server didn't return. A login with few rights may not see all of them. */
export class UntoldColumn extends Error {}

/**
 * Reads an alert, a job and so on from a row. A missing column is an error, since saving an empty value for it would destroy the real one.
 */
export function readFields<Thing>(fields: AgentFields<Thing>, row: AgentRow): Thing {
    const read = ({ is, column }: AgentField): Value => {
        const value = row[column];
        if (value === undefined) {
            throw new UntoldColumn(`The server didn't return "${column}", so this can't be edited safely.`);
        }
        return is === "text" ? value : is === "number" ? Number(value) : value === "1" || value === "true";
    };
    return Object.fromEntries(Object.entries<AgentField>(fields).map(([name, field]) => [name, read(field)])) as Thing;
}

export type AgentValues = Record<string, string | number>;

/** The parameters for the fields that `wanted` selects. */
export function valuesOf<Thing>(
    fields: AgentFields<Thing>,
    thing: NoInfer<Thing>,
    wanted: (name: keyof Thing, value: Thing[keyof Thing]) => boolean = () => true,
): AgentValues {
    const chosen = (Object.keys(fields) as (keyof Thing)[]).filter((name) => wanted(name, thing[name]));
    return Object.fromEntries(
        chosen.map((name) => {
            const { column, parameter = column } = fields[name];
            const value = thing[name] as Value;
            return [parameter, typeof value === "boolean" ? Number(value) : value];
        }),
    );
}

/** The parameters for the fields that have changed. */
export const changedValues = <Thing>(fields: AgentFields<Thing>, before: NoInfer<Thing>, after: NoInfer<Thing>): AgentValues =>
    valuesOf(fields, after, (name, value) => before[name] !== value);

/** A sentence about the first text that the server would cut off. */
export function tooLong<Thing>(fields: AgentFields<Thing>, thing: NoInfer<Thing>): string | undefined {
    for (const [name, { longest = Infinity, column }] of Object.entries<AgentField>(fields)) {
        const value = String(thing[name as keyof Thing]);
        if (value.length > longest) {
            return `"${value.slice(0, 30)}…" has ${value.length} characters, but ${column.replaceAll("_", " ")} has room for ${longest}.`;
        }
    }
    return undefined;
}
