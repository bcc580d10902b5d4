/** Something that the user did, recorded for troubleshooting on this machine. It is never sent anywhere. */
export interface RecordedEvent {
    name: string;
    /** In milliseconds since 1970. */
    at: number;
    details: Readonly<Record<string, string | boolean>>;
}

const key = "pelquin-events";
const mostEvents = 200;

export function recordedEvents(): RecordedEvent[] {
    try {
        return JSON.parse(localStorage.getItem(key) ?? "[]") as RecordedEvent[];
    } catch {
        return [];
    }
}

/** Records an event, and drops the oldest one if there are too many. */
export function recordEvent(name: string, details: RecordedEvent["details"]): void {
    try {
        localStorage.setItem(key, JSON.stringify([...recordedEvents(), { name, at: Date.now(), details }].slice(-mostEvents)));
    } catch {
        // Nothing depends on these records.
    }
}
