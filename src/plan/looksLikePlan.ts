const beginnings =
    /^\s*(?:<ShowPlanXML\b|<\?xml[^>]*>\s*<ShowPlanXML\b|\[\s*\{\s*"Plan"\s*:|\{\s*"(?:query_block|query_optimization|query_plan|plan_table)"\s*:|-> |QUERY PLAN\n)/;

/** Whether a value is a plan. Only its beginning is checked, since the rest may be cut off. */
export const looksLikePlan = (value: unknown): value is string => typeof value === "string" && beginnings.test(value.slice(0, 400));
