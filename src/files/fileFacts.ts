export function sizeText(bytes: number): string {
    const units = ["bytes", "KB", "MB", "GB", "TB"];
    const unit = Math.min(units.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10));
    const size = bytes / 1024 ** unit;
    return `${unit === 0 || size >= 10 ? Math.round(size) : size.toFixed(1)} ${bytes === 1 ? "byte" : units[unit]}`;
}

const makeFormats = () => ({
    timeOfDay: new Intl.DateTimeFormat("en-GB", { hour: "2-digit", minute: "2-digit" }),
    dayAndMonth: new Intl.DateTimeFormat("en-GB", { day: "numeric", month: "short" }),
    wholeDate: new Intl.DateTimeFormat("en-GB", { day: "numeric", month: "short", year: "numeric" }),
});
/** Created when first needed, since creating the first one takes longer than the rest of the window's code while loading. */
let formats: ReturnType<typeof makeFormats> | undefined;

/** Returns the shortest clear form of a time. For today, that is the time without a date. */
export function changeText(time: number, now = new Date()): string {
    const { timeOfDay, dayAndMonth, wholeDate } = (formats ??= makeFormats());
    const then = new Date(time);
    if (then.toDateString() === now.toDateString()) {
        return timeOfDay.format(then);
    }
    return then.getFullYear() === now.getFullYear() ? `${dayAndMonth.format(then)}, ${timeOfDay.format(then)}` : wholeDate.format(then);
}
