// Finds the calls of the Agent's procedures that create, change and drop alerts, operators and proxies.
import type { AgentThings } from "../types/agentPropertyTypes.ts";
import type { AgentCall } from "./agentCalls.ts";
import { alertFields, changedValues, operatorFields, proxyFields, valuesOf, type AgentValues } from "./agentFields.ts";

/**
 * How one kind of thing is written. Both methods only plan: they return calls in the order in
 * which they have to run, and send nothing.
 */
export interface ThingPlan<Thing> {
    /**
     * Without `before` the thing is created. Two equal states give an empty list.
     */
    save: (before: Thing | undefined, now: Thing) => AgentCall[];
    drop: (thing: Thing) => AgentCall;
}

/** Means "no job". An empty value would leave the current job in place. */
const noJob = "00000000-0000-0000-0000-000000000000";

/** A new name has its own parameter, since the old one identifies what is changed. */
function update(procedure: AgentCall["procedure"], nameParameter: string, name: string, changed: AgentValues): AgentCall[] {
    // The new name is taken out so that its parameter can carry the old one: renaming A to B sends
    // `name` A and `new_name` B.
    const { [nameParameter]: newName, ...rest } = changed;
    const values = { [nameParameter]: name, ...(newName !== undefined && { new_name: newName }), ...rest };
    return Object.keys(changed).length === 0 ? [] : [{ does: "change", procedure, values }];
}

const isGiven = (_: unknown, value: unknown): boolean => value !== "";

const operators: ThingPlan<AgentThings["operators"]> = {
    save: (before, now) =>
        before
            ? update("sp_update_operator", "name", before.name, changedValues(operatorFields, before, now))
            : [{ does: "add", procedure: "sp_add_operator", values: valuesOf(operatorFields, now, isGiven) }],
    drop: ({ name }) => ({ does: "drop", procedure: "sp_delete_operator", values: { name } }),
};

const alerts: ThingPlan<AgentThings["alerts"]> = {
    save(before, now) {
        const alert_name = before?.name ?? now.name;
        const old = before?.notifications ?? [];
        // Notifications are matched by operator. The same method gives no call, another method a
        // change, and an operator who wasn't notified before an addition.
        const told = now.notifications.flatMap(({ operator, method }): AgentCall[] => {
            const was = old.find((other) => other.operator === operator);
            const values = { alert_name, operator_name: operator, notification_method: method };
            return was?.method === method
                ? []
                : [{ does: was ? "change" : "add", procedure: was ? "sp_update_notification" : "sp_add_notification", values }];
        });
        // Operators who are no longer notified. The list is empty for a new alert, which has no
        // old notifications.
        const untold = old
            .filter(({ operator }) => !now.notifications.some((other) => other.operator === operator))
            .map(({ operator }): AgentCall => ({
                does: "drop",
                procedure: "sp_delete_notification",
                values: { alert_name, operator_name: operator },
            }));
        // A new alert has to exist before a notification can name it, so `told` follows the call
        // that adds it.
        if (!before) {
            return [{ does: "add", procedure: "sp_add_alert", values: valuesOf(alertFields, now, isGiven) }, ...told];
        }
        // The job is taken out because clearing it needs another parameter, `job_id`, than setting
        // it.
        const { job_name, ...changed } = changedValues(alertFields, before, now);
        // An alert reacts to a message or to a severity, so both are sent if one changes: going
        // from severity 17 to 16 also sends `message_id` 0.
        const isOtherEvent = "message_id" in changed || "severity" in changed;
        return [
            ...untold,
            ...told,
            // Last, since it may rename the alert.
            ...update("sp_update_alert", "name", before.name, {
                ...changed,
                ...(isOtherEvent && { message_id: now.message, severity: now.severity }),
                ...(job_name !== undefined && (job_name === "" ? { job_id: noJob } : { job_name })),
            }),
        ];
    },
    drop: ({ name }) => ({ does: "drop", procedure: "sp_delete_alert", values: { name } }),
};

const differing = (names: readonly string[], others: readonly string[] = []): string[] => names.filter((name) => !others.includes(name));

const proxies: ThingPlan<AgentThings["proxies"]> = {
    save(before, now) {
        const proxy_name = before?.name ?? now.name;
        // The parameter is passed in because a login is called `name` when it is revoked but
        // `login_name` when it is granted.
        const calls = (does: AgentCall["does"], procedure: AgentCall["procedure"], parameter: string, names: string[]): AgentCall[] =>
            names.map((name) => ({ does, procedure, values: { proxy_name, [parameter]: name } }));
        // For a new proxy there is nothing to revoke, and all its subsystems and logins are
        // granted.
        const rights = [
            ...calls("drop", "sp_revoke_proxy_from_subsystem", "subsystem_name", differing(before?.subsystems ?? [], now.subsystems)),
            ...calls("drop", "sp_revoke_login_from_proxy", "name", differing(before?.logins ?? [], now.logins)),
            ...calls("add", "sp_grant_proxy_to_subsystem", "subsystem_name", differing(now.subsystems, before?.subsystems)),
            ...calls("add", "sp_grant_login_to_proxy", "login_name", differing(now.logins, before?.logins)),
        ];
        // An existing proxy is updated last, since the rights are changed under its old name. A
        // new one is added first, since rights need a proxy to belong to.
        return before
            ? [...rights, ...update("sp_update_proxy", "proxy_name", before.name, changedValues(proxyFields, before, now))]
            : [{ does: "add", procedure: "sp_add_proxy", values: valuesOf(proxyFields, now, isGiven) }, ...rights];
    },
    drop: ({ name }) => ({ does: "drop", procedure: "sp_delete_proxy", values: { proxy_name: name } }),
};

/**
 * The mapped type makes it a compile error to leave out a kind of thing or to give it the plan of
 * another.
 */
export const thingPlans: { [Part in keyof AgentThings]: ThingPlan<AgentThings[Part]> } = { alerts, operators, proxies };
