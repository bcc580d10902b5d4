import { patienceAfter } from "../../backend/silence.ts";
import { useEffect, useState } from "react";

/** How often a server is pinged (ms). */
const pace = 500;

/**
 * Returns since when a server hasn't answered, in milliseconds since 1970, or undefined while it does. The server is pinged as long as the
 * component is shown, since a page that rarely reads would not notice an outage for a long time. `ask` must not open a session. If it fails,
 * the session is gone, and `read` finds out whether the server is, too.
 */
export function useSilence(ask: () => Promise<unknown>, read: () => unknown, server: string, isWanted: boolean): number | undefined {
    const [silentSince, setSilent] = useState<number>();
    useEffect(() => {
        let askedAt: number | undefined;
        let took = 0;
        let isOver = false;
        const look = (): void => {
            if (askedAt !== undefined) {
                setSilent(Date.now() - askedAt >= patienceAfter(took) ? askedAt : undefined);
            } else if (document.visibilityState === "visible") {
                askedAt = Date.now();
                const hear = (): void => {
                    took = Date.now() - askedAt!;
                    askedAt = undefined;
                    setSilent(undefined);
                };
                ask().then(hear, () => {
                    hear();
                    if (!isOver) {
                        read();
                    }
                });
            }
        };
        if (!isWanted) {
            return undefined;
        }
        look();
        const timer = setInterval(look, pace);
        return () => {
            isOver = true;
            clearInterval(timer);
            setSilent(undefined);
        };
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the server says whom `ask` asks
    }, [server, isWanted]);
    return silentSince;
}
