import { patienceAfter } from "../../backend/silence.ts";
import { useEffect, useState } from "react";

/** How often a server is asked for a sign of life (ms). */
const pace = 500;

/**
 * Since when a server has given no sign of life, in milliseconds since 1970; nothing while it answers. It is asked again and again
 * as long as the component is shown: a page that reads seldom would look calm for long. `ask` must open no session.
 */
export function useSilence(ask: () => Promise<unknown>, server: string, isWanted: boolean): number | undefined {
    const [silentSince, setSilent] = useState<number>();
    useEffect(() => {
        let askedAt: number | undefined;
        let took = 0;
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
                // What failed is told by whoever reads.
                ask().then(hear, hear);
            }
        };
        if (!isWanted) {
            return undefined;
        }
        look();
        const timer = setInterval(look, pace);
        return () => {
            clearInterval(timer);
            setSilent(undefined);
        };
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the server says whom `ask` asks
    }, [server, isWanted]);
    return silentSince;
}
