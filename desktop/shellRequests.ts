import type { Channels, Lasting } from "./requests.ts";

/** What the window's icon and title say to who looks at other programs. */
export type DockBadge = "updateReady" | null;

/** What the page tells and asks the shell. */
export interface ShellRequests {
    /** The colour, as CSS has it, that the next start's window shows until the page is there. */
    setBackground: (colour: string) => void;
    /** Tells the badge as it is, then each change. With "updateReady" the window offers `restart`. */
    watchBadge: () => Lasting<DockBadge>;
    /** Ends this Pelquin as if its window was closed; the newer one that waits opens the next. */
    restart: () => void;
    /** A sentence about the end of the last start, when the user should know of it. Told once. */
    takeNotice: () => string | null;
    /** The ticket lets the page in at a later start, which first proves by the other key that it's Pelquin. */
    returnTicket: () => { ticket: string; proofKey: string };
}

export const SHELL_CHANNELS = {
    setBackground: "shell:set-background",
    watchBadge: "shell:watch-badge",
    restart: "shell:restart",
    takeNotice: "shell:take-notice",
    returnTicket: "shell:return-ticket",
} as const satisfies Channels<ShellRequests>;
