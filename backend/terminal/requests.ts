import type { Channels, Lasting } from "../../desktop/requests.ts";

export interface TerminalSize {
    columns: number;
    rows: number;
}

/** How a shell has ended. */
export interface TerminalEnd {
    exitCode: number;
}

export interface TerminalRequests {
    /**
     * Starts a shell and gives what it writes, until it ends or the request is cancelled, which ends it. `id` is the asker's own. An
     * empty folder means the user's home.
     */
    open: (id: string, size: TerminalSize, folder: string) => Lasting<Uint8Array, TerminalEnd>;
    type: (id: string, text: string) => void;
    resize: (id: string, size: TerminalSize) => void;
    /** Tells how many bytes have been shown: a shell that is too far ahead waits. */
    taken: (id: string, bytes: number) => void;
    /** Whether something runs in the shell. */
    isBusy: (id: string) => boolean;
}

export const TERMINAL_CHANNELS = {
    open: "terminal:open",
    type: "terminal:type",
    resize: "terminal:resize",
    taken: "terminal:taken",
    isBusy: "terminal:is-busy",
} as const satisfies Channels<TerminalRequests>;
