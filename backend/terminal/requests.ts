import type { Channels, Lasting } from "../../desktop/requests.ts";

export interface TerminalSize {
    columns: number;
    rows: number;
}

/** The end of a shell. */
export interface TerminalEnd {
    exitCode: number;
}

export interface TerminalRequests {
    /**
     * Starts a shell and sends its output until it ends. Cancelling the request ends the shell. The caller chooses the `id`. An empty
     * folder means the user's home.
     */
    open: (id: string, size: TerminalSize, folder: string) => Lasting<Uint8Array, TerminalEnd>;
    type: (id: string, text: string) => void;
    resize: (id: string, size: TerminalSize) => void;
    /** Reports how many bytes have been shown. If a shell is too far ahead, it is paused. */
    taken: (id: string, bytes: number) => void;
    /** Whether a program is running in the shell. */
    isBusy: (id: string) => boolean;
}

export const TERMINAL_CHANNELS = {
    open: "terminal:open",
    type: "terminal:type",
    resize: "terminal:resize",
    taken: "terminal:taken",
    isBusy: "terminal:is-busy",
} as const satisfies Channels<TerminalRequests>;
