/** The end date of a schedule that has none, in the Agent's format: YYYYMMDD. */
export const NO_END_DATE = 99_991_231;
/** The last second of a day, in the Agent's format: HHMMSS. */
export const LAST_SECOND = 235_959;

/** How often a schedule repeats (`freq_type`). */
export const FREQUENCY = { once: 1, daily: 4, weekly: 8, monthly: 16, monthlyRelative: 32, agentStarts: 64, idle: 128 } as const;
/** The unit of `freq_subday_interval` within a day. 0 also means `atTime`. */
export const WITHIN_DAY = { atTime: 1, seconds: 2, minutes: 4, hours: 8 } as const;

/** What happens after a step. */
export const THEN = { succeed: 1, fail: 2, next: 3, goTo: 4 } as const;
/** How a run or a step ended. */
export const OUTCOME = { failed: 0, succeeded: 1, retried: 2, cancelled: 3, running: 4, unknown: 5 } as const;
/** After which runs someone is notified, or the job is deleted. */
export const AFTER = { never: 0, success: 1, failure: 2, any: 3 } as const;
/** Ways to reach an operator, as flags. */
export const REACHED_BY = { email: 1, pager: 2, netSend: 4 } as const;
