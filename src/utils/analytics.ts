/** What the user did, to be looked at on this machine. Nothing of it is sent anywhere. */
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

/** Keeps an event; the oldest goes when there are too many. */
export function recordEvent(name: string, details: RecordedEvent["details"]): void {
    try {
        localStorage.setItem(key, JSON.stringify([...recordedEvents(), { name, at: Date.now(), details }].slice(-mostEvents)));
    } catch {
        // Nobody's work depends on it.
    }
}
