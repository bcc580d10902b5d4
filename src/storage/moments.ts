const two = (part: number): string => String(part).padStart(2, "0");

/** A time (in milliseconds since 1970) as lists show it, in the user's time zone: "2026-12-22 08:02", optionally with seconds. */
export function shownMoment(at: number, hasSeconds = false): string {
    const moment = new Date(at);
    const day = [moment.getFullYear(), two(moment.getMonth() + 1), two(moment.getDate())].join("-");
    const parts = [moment.getHours(), moment.getMinutes(), ...(hasSeconds ? [moment.getSeconds()] : [])];
    return `${day} ${parts.map(two).join(":")}`;
}

/** A date within a sentence: "22 December", with the year unless it is the current one. */
export function dayInWords(at: number, now = new Date()): string {
    const moment = new Date(at);
    const isThisYear = moment.getFullYear() === now.getFullYear();
    return moment.toLocaleDateString("en-GB", { day: "numeric", month: "long", ...(!isThisYear && { year: "numeric" }) });
}
