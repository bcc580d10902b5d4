export function sizeText(bytes: number): string {
    const units = ["bytes", "KB", "MB", "GB", "TB"];
    const unit = Math.min(units.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10));
    const size = bytes / 1024 ** unit;
    return `${unit === 0 || size >= 10 ? Math.round(size) : size.toFixed(1)} ${bytes === 1 ? "byte" : units[unit]}`;
}

const timeOfDay = new Intl.DateTimeFormat("en-GB", { hour: "2-digit", minute: "2-digit" });
const dayAndMonth = new Intl.DateTimeFormat("en-GB", { day: "numeric", month: "short" });
const wholeDate = new Intl.DateTimeFormat("en-GB", { day: "numeric", month: "short", year: "numeric" });

/** As short as it can be understood: today's with the time only. */
export function changeText(time: number, now = new Date()): string {
    const then = new Date(time);
    if (then.toDateString() === now.toDateString()) {
        return timeOfDay.format(then);
    }
    return then.getFullYear() === now.getFullYear() ? `${dayAndMonth.format(then)}, ${timeOfDay.format(then)}` : wholeDate.format(then);
}
