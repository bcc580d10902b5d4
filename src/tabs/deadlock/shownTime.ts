/** 2024-06-01T01:02:03.004Z reads better with a blank and its zone in words; other forms stay. */
export const shownTime = (timestamp: string): string =>
    timestamp.replace(
        /^(\d{4}-\d\d-\d\d)T([\d:.]+)(Z?)$/,
        (_, day: string, time: string, zone: string) => `${day} ${time}${zone && " UTC"}`,
    );

/** The same to the minute, where many stand together. */
export const shownMinute = (timestamp: string): string => shownTime(timestamp).replace(/(\d\d:\d\d):[\d.]+/, "$1");
