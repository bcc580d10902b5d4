/*
 * Holds the T-SQL that reads the Agent's jobs, schedules, alerts, operators and proxies from
 * `msdb`. Each entry is a question for the function that `askIn` returns: it sends `table` first
 * and turns to `procedure` only when the login has no right to read the tables. A question without
 * a procedure passes the refusal on to its caller. Aliases such as `category` and
 * `notify_email_operator` give columns the names that the field lists in `agentFields.ts` look up,
 * and `readFields` throws if one of them is missing, so an alias and its field must be changed
 * together.
 */
import type { AgentQuestion } from "./agentRows.ts";

/**
 * Shared by the three questions about schedules, each of which has to call `sysschedules` `s`. The
 * name gets an alias because `scheduleFields` looks for `schedule_name`. The subquery reads
 * `sysjobschedules` under its own alias `o`, so `job_count` covers all jobs that use the schedule,
 * even where the outer query is limited to one job: a schedule attached to three jobs has 3 in the
 * answer for each of them. A schedule that no job uses has 0, and appears only in
 * `schedulesThere`, which doesn't join the jobs' schedules.
 */
const scheduleColumns = `s.schedule_id, s.name AS schedule_name, s.enabled, s.freq_type, s.freq_interval, s.freq_subday_type,
        s.freq_subday_interval, s.freq_relative_interval, s.freq_recurrence_factor, s.active_start_date, s.active_end_date,
        s.active_start_time, s.active_end_time,
        (SELECT COUNT(*) FROM msdb.dbo.sysjobschedules AS o WHERE o.schedule_id = s.schedule_id) AS job_count`;

export const agentQueries = {
    server: {
        table: `SELECT SYSDATETIMEOFFSET() AS server_time, CAST(SERVERPROPERTY('EngineEdition') AS int) AS engine_edition,
        SUSER_SNAME() AS login_name`,
    },
    /** Whether the Agent's service is running. */
    agent: { table: "SELECT s.status_desc FROM sys.dm_server_services AS s WHERE s.servicename LIKE N'%Agent%'" },
    // Only the Agent's newest session shows which jobs are running. Older ones belong to an Agent that has stopped since.
    jobs: {
        table: `SELECT j.job_id, j.name, j.enabled, s.last_run_outcome, s.last_run_date, s.last_run_time, s.last_run_duration,
        a.start_execution_date, a.stop_execution_date, a.last_executed_step_id, a.next_scheduled_run_date,
        (SELECT COUNT(*) FROM msdb.dbo.sysjobsteps AS t WHERE t.job_id = j.job_id) AS has_step
        FROM msdb.dbo.sysjobs AS j
        LEFT JOIN msdb.dbo.sysjobservers AS s ON s.job_id = j.job_id
        LEFT JOIN msdb.dbo.sysjobactivity AS a ON a.job_id = j.job_id
        AND a.session_id = (SELECT MAX(x.session_id) FROM msdb.dbo.sysjobactivity AS x)
        ORDER BY j.name, s.last_run_date DESC, s.last_run_time DESC`,
        procedure: "EXEC msdb.dbo.sp_help_job",
    },
    allSchedules: {
        table: `SELECT js.job_id, js.next_run_date, js.next_run_time, ${scheduleColumns}
        FROM msdb.dbo.sysjobschedules AS js JOIN msdb.dbo.sysschedules AS s ON s.schedule_id = js.schedule_id ORDER BY s.schedule_id`,
    },
    history: {
        table: `SELECT TOP (2001) h.instance_id, h.step_id, h.step_name, h.run_status, h.run_date, h.run_time, h.run_duration,
        h.sql_message_id, h.message FROM msdb.dbo.sysjobhistory AS h WHERE h.job_id = @p1 ORDER BY h.instance_id DESC`,
        procedure: "EXEC msdb.dbo.sp_help_jobhistory @job_id = @p1, @mode = N'FULL'",
    },
    job: {
        table: `SELECT j.job_id, j.name, j.enabled, j.description, c.name AS category, SUSER_SNAME(j.owner_sid) AS owner, j.start_step_id,
        j.delete_level, j.notify_level_eventlog, j.notify_level_email, e.name AS notify_email_operator, j.notify_level_page,
        p.name AS notify_page_operator, j.notify_level_netsend, n.name AS notify_netsend_operator
        FROM msdb.dbo.sysjobs AS j
        LEFT JOIN msdb.dbo.syscategories AS c ON c.category_id = j.category_id
        LEFT JOIN msdb.dbo.sysoperators AS e ON e.id = j.notify_email_operator_id
        LEFT JOIN msdb.dbo.sysoperators AS p ON p.id = j.notify_page_operator_id
        LEFT JOIN msdb.dbo.sysoperators AS n ON n.id = j.notify_netsend_operator_id
        WHERE j.job_id = @p1`,
        procedure: "EXEC msdb.dbo.sp_help_job @job_id = @p1, @job_aspect = N'JOB'",
    },
    /** Increases with each change of the job or its steps. */
    version: { table: "SELECT j.version_number FROM msdb.dbo.sysjobs AS j WHERE j.job_id = @p1" },
    /** Locks the job, so nobody else can change it until the transaction ends. */
    lockedVersion: { table: "SELECT j.version_number FROM msdb.dbo.sysjobs AS j WITH (UPDLOCK) WHERE j.job_id = @p1" },
    idOf: {
        table: "SELECT j.job_id FROM msdb.dbo.sysjobs AS j WHERE j.name = @p1 ORDER BY j.originating_server_id",
        procedure: "EXEC msdb.dbo.sp_help_job @job_name = @p1, @job_aspect = N'JOB'",
    },
    steps: {
        table: `SELECT t.step_id, t.step_name, t.subsystem, t.command, t.database_name, t.database_user_name, t.on_success_action,
        t.on_success_step_id, t.on_fail_action, t.on_fail_step_id, t.retry_attempts, t.retry_interval, t.cmdexec_success_code,
        t.output_file_name, t.flags, t.proxy_id FROM msdb.dbo.sysjobsteps AS t WHERE t.job_id = @p1 ORDER BY t.step_id`,
        procedure: "EXEC msdb.dbo.sp_help_jobstep @job_id = @p1",
    },
    schedules: {
        table: `SELECT js.next_run_date, js.next_run_time, ${scheduleColumns}
        FROM msdb.dbo.sysjobschedules AS js JOIN msdb.dbo.sysschedules AS s ON s.schedule_id = js.schedule_id
        WHERE js.job_id = @p1 ORDER BY s.schedule_id`,
        procedure: "EXEC msdb.dbo.sp_help_jobschedule @job_id = @p1",
    },
    schedulesThere: {
        table: `SELECT ${scheduleColumns} FROM msdb.dbo.sysschedules AS s ORDER BY s.name`,
        procedure: "EXEC msdb.dbo.sp_help_schedule",
    },
    categories: {
        table: "SELECT c.name FROM msdb.dbo.syscategories AS c WHERE c.category_class = 1 ORDER BY c.name",
        procedure: "EXEC msdb.dbo.sp_help_category",
    },
    operators: {
        table: `SELECT o.name, o.enabled, o.email_address, o.pager_address, o.pager_days FROM msdb.dbo.sysoperators AS o ORDER BY o.name`,
        procedure: "EXEC msdb.dbo.sp_help_operator",
    },
    alerts: {
        table: `SELECT a.id, a.name, a.enabled, a.message_id, a.severity, a.performance_condition, a.database_name,
        a.event_description_keyword, a.delay_between_responses, j.name AS job_name, a.occurrence_count, a.last_occurrence_date,
        a.last_occurrence_time
        FROM msdb.dbo.sysalerts AS a LEFT JOIN msdb.dbo.sysjobs AS j ON j.job_id = a.job_id ORDER BY a.name`,
        procedure: "EXEC msdb.dbo.sp_help_alert",
    },
    notifications: {
        table: `SELECT n.alert_id, o.name AS operator_name, n.notification_method FROM msdb.dbo.sysnotifications AS n
        JOIN msdb.dbo.sysoperators AS o ON o.id = n.operator_id ORDER BY o.name`,
    },
    proxies: {
        table: `SELECT p.proxy_id, p.name, p.enabled, p.description, c.name AS credential_name FROM msdb.dbo.sysproxies AS p
        LEFT JOIN sys.credentials AS c ON c.credential_id = p.credential_id ORDER BY p.name`,
        procedure: "EXEC msdb.dbo.sp_help_proxy",
    },
    proxySubsystems: {
        table: `SELECT ps.proxy_id, s.subsystem FROM msdb.dbo.sysproxysubsystem AS ps
        JOIN msdb.dbo.syssubsystems AS s ON s.subsystem_id = ps.subsystem_id ORDER BY s.subsystem`,
    },
    // A proxy may also be granted to a role of the server or of msdb, which isn't a login.
    proxyLogins: {
        table: `SELECT l.proxy_id, COALESCE(SUSER_SNAME(l.sid),
        (SELECT TOP (1) s.name COLLATE DATABASE_DEFAULT FROM sys.server_principals AS s WHERE s.sid = l.sid),
        (SELECT TOP (1) d.name COLLATE DATABASE_DEFAULT FROM msdb.sys.database_principals AS d WHERE d.sid = l.sid), N'') AS login_name
        FROM msdb.dbo.sysproxylogin AS l`,
    },
} satisfies Record<string, AgentQuestion>;
