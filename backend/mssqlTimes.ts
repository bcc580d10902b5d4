// Before 2016, time differences are limited to the range of an int. That isn't enough for the milliseconds since 1970, or for the seconds
// since 1900, which stands for "never".

/** The current time of the server's clock, in milliseconds since 1970. */
export const mssqlNow = "CAST(DATEDIFF(second, '19700101', SYSUTCDATETIME()) AS bigint) * 1000 + DATEPART(millisecond, SYSUTCDATETIME())";

/** Returns an expression for the whole seconds since a `datetime` in the server's own time zone. */
export const mssqlSecondsSince = (time: string): string => `CAST(CAST(GETDATE() - ${time} AS float) * 86400 AS bigint)`;
