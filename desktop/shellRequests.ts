import type { Channels, Lasting } from "./requests.ts";

/** What the window's icon and title show while the user works in other programs. */
export type DockBadge = "updateReady" | null;

/** What the page reports to the shell and asks of it. */
export interface ShellRequests {
    /** The colour, in CSS syntax, that the next start's window shows until the page has loaded. */
    setBackground: (colour: string) => void;
    /** Reports the badge as it is now, then each change. With "updateReady" the window offers `restart`. */
    watchBadge: () => Lasting<DockBadge>;
    /** Ends this Pelquin as if its window had been closed; the newer one that is waiting opens the next. */
    restart: () => void;
    /** A sentence about how the last program ended, if the user should know. Reported once. */
    takeNotice: () => string | null;
    /** The ticket lets the page in at a later start, which first proves with the other key that it's Pelquin. */
    returnTicket: () => { ticket: string; proofKey: string };
}

export const SHELL_CHANNELS = {
    setBackground: "shell:set-background",
    watchBadge: "shell:watch-badge",
    restart: "shell:restart",
    takeNotice: "shell:take-notice",
    returnTicket: "shell:return-ticket",
} as const satisfies Channels<ShellRequests>;
