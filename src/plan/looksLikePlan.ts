/** In MySQL's newer JSON, the server's own form of the statement comes first. It has quoted names or a numbered SELECT. */
const beginnings =
    /^\s*(?:<ShowPlanXML\b|<\?xml[^>]*>\s*<ShowPlanXML\b|\[\s*\{\s*"Plan"\s*:|\{\s*"(?:query_block|query_optimization|query_plan|plan_table)"\s*:|\{\s*"query"\s*:\s*"(?:\/\* select#|(?:with|insert|replace|update|delete) [^"]*`)|-> |QUERY PLAN\n)/;

/** Whether a value is a plan. Only its beginning is checked, since the rest may be cut off. */
export const looksLikePlan = (value: unknown): value is string => typeof value === "string" && beginnings.test(value.slice(0, 400));
