// The SQL Server Agent of a shop, at 09:41 on 1 January 2027: one job has failed, one is running, one is disabled.
import type { AgentRows, AgentScript } from "./scriptedAgent.ts";

/**
 * Pairs names with values by position: row("a b c", 1, 2) gives { a: 1, b: 2, c: null }. Missing
 * trailing values become null, while 0 and "" are kept because only null and undefined trigger the
 * fallback. Surplus values are dropped without an error, so a value left out in the middle shifts
 * the later ones into the wrong columns. Names must be separated by exactly one space.
 */
const row = (names: string, ...values: (string | number | null)[]): AgentRows[number] =>
    Object.fromEntries(names.split(" ").map((name, at) => [name, values[at] ?? null]));

/**
 * The space at the end of the first string matters: without it stop_execution_date and
 * last_executed_step_id would fuse into one name and the values after them would shift.
 */
const jobColumns =
    "job_id name enabled last_run_outcome last_run_date last_run_time last_run_duration start_execution_date stop_execution_date "
    + "last_executed_step_id next_scheduled_run_date has_step";
/**
 * Flags are numbers because row takes no booleans.
 */
const [on, off] = [1, 0];

/**
 * Dates are yyyymmdd numbers; times and durations are hhmmss numbers without leading zeros, so
 * 80000 is 08:00:00 and 1802 is 18 minutes 2 seconds. A7 is the running job: it has a start but no
 * stop, and its last_run fields still describe the 07:30 run. A2 has both, 9 seconds apart, so it
 * is finished. A6 has never run, hence date 0. A9 is enabled yet has no next run. The next runs
 * must agree with those in schedules, and A1 must stay first because idOf returns the first row.
 */
export const exampleJobs: AgentRows = [
    row(jobColumns, "A1", "Accept orders", off, 1, 20261228, 80000, 4, null, null, null, null, 1),
    row(
        jobColumns,
        "A2",
        "Backup log",
        on,
        1,
        20270101,
        93000,
        9,
        "2027-01-01 09:30:00.000",
        "2027-01-01 09:30:09.000",
        1,
        "2027-01-01 09:45:00.000",
        1,
    ),
    row(jobColumns, "A3", "Backup Shop", on, 1, 20270101, 10000, 1802, null, null, null, "2027-01-02 01:00:00.000", 2),
    row(jobColumns, "A4", "Index care", on, 1, 20261227, 30000, 10400, null, null, null, "2027-01-03 03:00:00.000", 1),
    row(jobColumns, "A5", "Month end", on, 0, 20261231, 233000, 4210, null, null, null, "2027-01-29 23:30:00.000", 4),
    row(jobColumns, "A6", "Move old orders", on, 5, 0, 0, 0, null, null, null, "2027-01-02 04:00:00.000", 1),
    row(jobColumns, "A7", "Price import", on, 1, 20270101, 73000, 1500, "2027-01-01 09:30:00.000", null, 1, "2027-01-01 11:30:00.000", 3),
    row(jobColumns, "A8", "Send reminders", on, 1, 20270101, 60000, 31, null, null, null, "2027-01-04 06:00:00.000", 1),
    row(jobColumns, "A9", "Warm up", on, 1, 20261119, 21400, 240, null, null, null, null, 1),
];

/**
 * A row stands for one job using one schedule, so a shared schedule is repeated with a different
 * job_id.
 */
const scheduleColumns =
    "job_id next_run_date next_run_time schedule_id schedule_name enabled freq_type freq_interval freq_subday_type freq_subday_interval "
    + "freq_relative_interval freq_recurrence_factor active_start_date active_end_date active_start_time active_end_time job_count";

/**
 * The freq fields use the Agent's own codes. A8 has freq_type 8 (weekly) with a sum of day bits:
 * 62 = 2 + 4 + 8 + 16 + 32, Monday to Friday, while the 1 of A4 is Sunday. A5 combines 32, 9 and
 * 16 into the last weekday of the month, which is Friday 29 January 2027. A next run of 0, 0 means
 * none is planned. Schedule 11 appears twice with job_count 2; A1 must stay the first row, since
 * schedulesThere drops it to list that schedule once.
 */
const schedules: AgentRows = [
    row(scheduleColumns, "A1", 0, 0, 11, "Quarters", on, 4, 1, 4, 15, 0, 0, 20250101, 99991231, 0, 235959, 2),
    row(scheduleColumns, "A2", 20270101, 94500, 11, "Quarters", on, 4, 1, 4, 15, 0, 0, 20250101, 99991231, 0, 235959, 2),
    row(scheduleColumns, "A3", 20270102, 10000, 12, "Nightly", on, 4, 1, 1, 0, 0, 0, 20250101, 99991231, 10000, 235959, 1),
    row(scheduleColumns, "A4", 20270103, 30000, 13, "Sundays", on, 8, 1, 1, 0, 0, 1, 20250101, 99991231, 30000, 235959, 1),
    row(scheduleColumns, "A5", 20270129, 233000, 14, "Month end", on, 32, 9, 1, 0, 16, 1, 20250101, 99991231, 233000, 235959, 1),
    row(scheduleColumns, "A6", 20270102, 40000, 15, "Once", on, 1, 0, 0, 0, 0, 0, 20270102, 99991231, 40000, 235959, 1),
    row(scheduleColumns, "A7", 20270101, 113000, 16, "Prices", on, 4, 1, 8, 2, 0, 0, 20250101, 99991231, 73000, 193000, 1),
    row(scheduleColumns, "A8", 20270104, 60000, 17, "Weekdays 06:00", on, 8, 62, 1, 0, 0, 1, 20250101, 99991231, 60000, 235959, 1),
    row(scheduleColumns, "A9", 0, 0, 18, "Start", on, 64, 0, 0, 0, 0, 0, 20250101, 99991231, 0, 235959, 1),
];

/**
 * Also used for the single step that the other jobs get, so a change of the order here affects
 * those values too.
 */
const stepColumns =
    "step_id step_name subsystem command database_name database_user_name on_success_action on_success_step_id on_fail_action "
    + "on_fail_step_id retry_attempts retry_interval cmdexec_success_code output_file_name flags proxy_id";
/**
 * The only command with line breaks, so it shows how a step of several lines is displayed.
 */
const archive =
    "INSERT INTO dbo.InvoiceArchive (Year, Month, InvoiceId, Total)\nSELECT YEAR(DueOn), MONTH(DueOn), InvoiceId, Total\n"
    + "FROM dbo.Invoice WHERE DueOn <= EOMONTH(getdate());";

/**
 * Action 3 goes to the next step, 1 ends the job as succeeded and 2 ends it as failed. A failure
 * in step 3 therefore ends the job before step 4. The last step differs on purpose from the
 * others: it retries once after 5 minutes and appends (flags 2) to an output file.
 */
export const monthEndSteps: AgentRows = [
    row(stepColumns, 1, "Close the month", "TSQL", "EXEC dbo.CloseMonth @Months = -1;", "Shop", null, 3, 0, 2, 0, 0, 0, 0, null, 0, null),
    row(stepColumns, 2, "Write invoices", "CmdExec", "D:\\jobs\\invoices.exe --month last", null, null, 3, 0, 2, 0, 0, 0, 0, null, 0, null),
    row(stepColumns, 3, "Write archive", "TSQL", archive, "Shop", null, 3, 0, 2, 0, 0, 0, 0, null, 0, null),
    row(
        stepColumns,
        4,
        "Send the report",
        "PowerShell",
        "Send-Report -To office",
        null,
        null,
        1,
        0,
        2,
        0,
        1,
        5,
        0,
        "D:\\jobs\\report.log",
        2,
        null,
    ),
];

const historyColumns = "instance_id step_id step_name run_status run_date run_time run_duration sql_message_id message";
/**
 * The three key values line up with Year, Month and InvoiceId, the first columns that archive
 * inserts; 2627 in the history is SQL Server's number for this error.
 */
const violation =
    "Violation of PRIMARY KEY constraint 'PK_InvoiceArchive'. Cannot insert duplicate key in object 'dbo.InvoiceArchive'. "
    + "The duplicate key value is (2026, 12, 58174).";

/**
 * Newest first. A row with step_id 0 closes a run: it has the highest instance_id of the run but
 * carries the run's start time. The times add up across midnight: step 1 starts at 23:30:00 and
 * takes 31:02, so step 2 starts at 00:01:02 (102) on the next day; 11:04 later step 3 starts at
 * 00:12:06 (1206) and fails after 4 seconds. The sum is 42:10, the 4210 of the outcome and of A5
 * in exampleJobs. The failed run has no row for step 4.
 */
const monthEndHistory: AgentRows = [
    row(
        historyColumns,
        912,
        0,
        "(Job outcome)",
        0,
        20261231,
        233000,
        4210,
        0,
        "The job failed. The last step to run was step 3 (Write archive).",
    ),
    row(historyColumns, 911, 3, "Write archive", 0, 20270101, 1206, 4, 2627, violation),
    row(historyColumns, 910, 2, "Write invoices", 1, 20270101, 102, 1104, 0, "61 files written."),
    row(historyColumns, 909, 1, "Close the month", 1, 20261231, 233000, 3102, 0, "3914 rows affected."),
    row(historyColumns, 804, 0, "(Job outcome)", 1, 20261130, 233000, 3947, 0, "The job succeeded."),
    row(historyColumns, 803, 4, "Send the report", 1, 20261201, 917, 30, 0, "Sent."),
    row(historyColumns, 802, 3, "Write archive", 1, 20261201, 902, 15, 0, "58 rows affected."),
    row(historyColumns, 801, 2, "Write invoices", 1, 20261130, 235902, 1000, 0, "58 files written."),
    row(historyColumns, 800, 1, "Close the month", 1, 20261130, 233000, 2902, 0, "3712 rows affected."),
];

/**
 * The notify columns come in pairs of level and operator, and a level of 0 goes with a null
 * operator.
 */
const ownColumns =
    "job_id name enabled description category owner start_step_id delete_level notify_level_eventlog notify_level_email "
    + "notify_email_operator notify_level_page notify_page_operator notify_level_netsend notify_netsend_operator";

/** A job as it is stored in its own table. All except Month end have one step. */
function jobRow(id: string): AgentRows {
    // An unknown id gives an empty list, like a query that finds no row. Only id, name and enabled
    // come from the job; the rest is the same for all of them. Level 2 means on failure, and the
    // operator and category named here must also exist in operators and categories below.
    const job = exampleJobs.find(({ job_id }) => job_id === id);
    return job
        ? [
              row(
                  ownColumns,
                  id,
                  job["name"]!,
                  job["enabled"]!,
                  "",
                  "[Uncategorized (Local)]",
                  "anna",
                  1,
                  0,
                  2,
                  2,
                  "Warehouse office",
                  0,
                  null,
                  0,
                  null,
              ),
          ]
        : [];
}

/**
 * pager_days is a sum of day bits as in weekly schedules: the 65 of Night watch is 1 + 64, Sunday
 * and Saturday.
 */
const operatorColumns = "name enabled email_address pager_address pager_days";

/**
 * Entries are either fixed rows or functions that choose rows by job id. The rows refer to each
 * other: the alert names the job Backup log, its notification joins alert 1 to the operator Night
 * watch with method 3 (1 for email + 2 for pager), and proxy 3 is tied to its subsystem and login
 * by proxy_id. Renaming or renumbering one side breaks the link. At the server time, A7 has been
 * running for 11 minutes 7 seconds.
 */
export const exampleAgent: AgentScript["tables"] = {
    server: [row("server_time engine_edition login_name", "2027-01-01 09:41:07.1234567 +01:00", 2, "anna")],
    agent: [{ status_desc: "Running" }],
    jobs: exampleJobs,
    allSchedules: schedules,
    // Jobs other than A5 have no history rows, even those whose last_run fields are filled.
    history: (id) => (id === "A5" ? monthEndHistory : []),
    job: jobRow,
    // Returns an existing job for a newly created one.
    idOf: () => exampleJobs.slice(0, 1),
    // Unlike job, this also answers an unknown id with a step. As it is the last step, success
    // ends the job (action 1).
    steps: (id) =>
        id === "A5"
            ? monthEndSteps
            : [row(stepColumns, 1, "Do it", "TSQL", "EXEC dbo.DoIt;", "Shop", null, 1, 0, 2, 0, 0, 0, 0, null, 0, null)],
    // Compares job_id, so a schedule shared by two jobs is found for both of them.
    schedules: (id) => schedules.filter(({ job_id }) => job_id === id),
    schedulesThere: schedules.slice(1),
    categories: [{ name: "[Uncategorized (Local)]" }, { name: "Data Collector" }],
    operators: [
        row(operatorColumns, "Night watch", on, "night@shop.example", "0170 1234", 65),
        row(operatorColumns, "Warehouse office", on, "office@shop.example", null, 0),
    ],
    alerts: [
        row(
            "id name enabled message_id severity performance_condition database_name event_description_keyword delay_between_responses "
                + "job_name occurrence_count last_occurrence_date last_occurrence_time",
            1,
            "Log is full",
            on,
            9002,
            0,
            null,
            "Shop",
            null,
            60,
            "Backup log",
            3,
            20261230,
            71500,
        ),
    ],
    notifications: [row("alert_id operator_name notification_method", 1, "Night watch", 3)],
    proxies: [row("proxy_id name enabled description credential_name", 3, "Report sender", on, null, "SHOP\\reports")],
    proxySubsystems: [row("proxy_id subsystem", 3, "PowerShell")],
    proxyLogins: [row("proxy_id login_name", 3, "anna")],
};
