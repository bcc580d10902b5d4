/** Shows 2024-06-01T01:02:03.004Z with a space and the time zone in words. Other forms stay as they are. */
export const shownTime = (timestamp: string): string =>
    timestamp.replace(
        /^(\d{4}-\d\d-\d\d)T([\d:.]+)(Z?)$/,
        (_, day: string, time: string, zone: string) => `${day} ${time}${zone && " UTC"}`,
    );

/** The time to the minute, for lists. */
export const shownMinute = (timestamp: string): string => shownTime(timestamp).replace(/(\d\d:\d\d):[\d.]+/, "$1");
