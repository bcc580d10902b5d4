/** What finds out that a newer Pelquin is ready to take the place of the running one. */
export interface UpdaterAdapter {
    /** Calls the listener when one has become ready, and when it no longer is. */
    onChange: (listener: (isReady: boolean) => void) => void;
}

/** What the system shows of the program among others. */
export interface DockAdapter {
    setBadge: (badge: "updateReady" | null) => void;
}
