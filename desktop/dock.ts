import { once } from "node:events";
import type { Call } from "./requests.ts";
import type { DockBadge } from "./shellRequests.ts";

/**
 * The badge that the system shows with the program. A browser window can show it only through its page's icon and title, so the page is
 * told.
 */
export interface Dock {
    setBadge(badge: DockBadge): void;
    /** Reports the badge as it is now, then each change. */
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
