/** Detects that a newer version of Pelquin is ready to replace the running one. */
export interface UpdaterAdapter {
    /** Calls the listener when a newer version becomes ready, and when it no longer is. */
    onChange: (listener: (isReady: boolean) => void) => void;
}

/** The program's icon in the system's dock or taskbar. */
export interface DockAdapter {
    setBadge: (badge: "updateReady" | null) => void;
}
