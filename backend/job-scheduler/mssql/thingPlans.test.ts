/*
 * Compares the calls planned for alerts, proxies and operators, written out as SQL text, with the
 * expected statements. Each row of the table holds a title, the planned calls and their texts, so
 * both the number and the order of the calls count. Nothing is sent to a server.
 */
import { expect, test } from "vitest";
import { callText } from "./agentCalls.ts";
import { thingPlans } from "./thingPlans.ts";

const alert = {
    name: "Log is full",
    enabled: true,
    message: 9002,
    severity: 0,
    condition: "",
    database: "Shop",
    keyword: "",
    delay: 60,
    job: "Backup log",
    notifications: [{ operator: "Night watch", method: 3 }],
    count: 3,
};
const proxy = {
    id: 3,
    name: "Reports",
    enabled: true,
    credential: "reports",
    description: "",
    subsystems: ["PowerShell"],
    logins: ["anna"],
};
const operator = { name: "Office", enabled: true, email: "office@shop.example", pager: "", pagerDays: 0 };

/**
 * Message 9002 gives way to severity 17, the job is cleared and the only notification goes, so one
 * save covers the removed notification, the pair of event values and the cleared job.
 */
const changed = thingPlans.alerts.save(alert, { ...alert, name: "Full", message: 0, severity: 17, job: "", notifications: [] });
/**
 * One subsystem is swapped for another and the only login goes, which makes two revokes and one
 * grant ahead of the update of `enabled`.
 */
const noLongerAsAnna = thingPlans.proxies.save(proxy, { ...proxy, enabled: false, subsystems: ["CmdExec"], logins: [] });

test.each([
    ["nothing for what is as it was", [...thingPlans.alerts.save(alert, alert), ...thingPlans.proxies.save(proxy, proxy)], []],
    [
        "another event as a whole, no job as the id of none, and the new name last",
        changed,
        [
            "EXEC msdb.dbo.sp_delete_notification @alert_name = N'Log is full', @operator_name = N'Night watch';",
            "EXEC msdb.dbo.sp_update_alert @name = N'Log is full', @new_name = N'Full', @message_id = 0, @severity = 17, "
                + "@job_id = N'00000000-0000-0000-0000-000000000000';",
        ],
    ],
    [
        "a proxy's rights one by one",
        noLongerAsAnna,
        [
            "EXEC msdb.dbo.sp_revoke_proxy_from_subsystem @proxy_name = N'Reports', @subsystem_name = N'PowerShell';",
            "EXEC msdb.dbo.sp_revoke_login_from_proxy @proxy_name = N'Reports', @name = N'anna';",
            "EXEC msdb.dbo.sp_grant_proxy_to_subsystem @proxy_name = N'Reports', @subsystem_name = N'CmdExec';",
            "EXEC msdb.dbo.sp_update_proxy @proxy_name = N'Reports', @enabled = 0;",
        ],
    ],
    [
        "a new operator",
        thingPlans.operators.save(undefined, operator),
        ["EXEC msdb.dbo.sp_add_operator @name = N'Office', @enabled = 1, @email_address = N'office@shop.example', @pager_days = 0;"],
    ],
])("%s", (_, calls, texts) => {
    expect(calls.map(callText)).toEqual(texts);
});
