// Servers before 2016 count times only as far as an int goes: no milliseconds since 1970, and no seconds since the year 1900, which
// stands for never.

/** The moment by the server's clock, in milliseconds since 1970. */
export const mssqlNow = "CAST(DATEDIFF(second, '19700101', SYSUTCDATETIME()) AS bigint) * 1000 + DATEPART(millisecond, SYSUTCDATETIME())";

/** The whole seconds since a `datetime` of the server's own zone. */
export const mssqlSecondsSince = (time: string): string => `CAST(CAST(GETDATE() - ${time} AS float) * 86400 AS bigint)`;
