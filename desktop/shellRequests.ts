import type { Channels } from "./requests.ts";

/** What the page tells the shell. */
export interface ShellRequests {
    /** The colour, as CSS has it, that the next start's window shows until the page is there. */
    setBackground: (colour: string) => void;
}

export const SHELL_CHANNELS = { setBackground: "shell:set-background" } as const satisfies Channels<ShellRequests>;
