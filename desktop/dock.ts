import { once } from "node:events";
import type { Call } from "./requests.ts";
import type { DockBadge } from "./shellRequests.ts";

/** The program as the system shows it among others. A browser's window has nothing for that but its page's icon and title, so the page is told. */
export interface Dock {
    setBadge(badge: DockBadge): void;
    /** Tells the badge as it is, then each change. */
    watchBadge(call: Call<DockBadge>): Promise<void>;
}

export function createDock(): Dock {
    const watchers = new Set<(badge: DockBadge) => void>();
    let badge: DockBadge = null;
    return {
        setBadge(newBadge) {
            if (newBadge !== badge) {
                badge = newBadge;
                watchers.forEach((watcher) => watcher(badge));
            }
        },
        async watchBadge({ signal, send }) {
            const watcher = (newBadge: DockBadge): void => void send(newBadge);
            watchers.add(watcher);
            watcher(badge);
            await once(signal, "abort");
            watchers.delete(watcher);
        },
    };
}
