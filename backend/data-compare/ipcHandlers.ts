/*
 * Registers the data compare handlers for their channels, and has `compare` and `run` end when the
 * window closes as well as when their own request is cancelled.
 */
import type { AppWindow } from "../../desktop/appWindow.ts";
import type { Ipc } from "../../desktop/ipc.ts";
import type { Handlers } from "../../desktop/requests.ts";
import { DATA_COMPARE_CHANNELS, type DataCompareRequests } from "./requests.ts";

/**
 * Can't be reset: once it has aborted, a later `compare` or `run` gets a signal that is already
 * aborted.
 */
const windowGone = new AbortController();

/** Comparisons end as soon as the window closes, before anything else, because their servers need a moment to stop. */
export function setDataCompareMainWindow(window: Pick<AppWindow, "closed">): void {
    void window.closed.then(() => windowGone.abort());
}

const untilGone = (signal: AbortSignal): AbortSignal => AbortSignal.any([signal, windowGone.signal]);

export function registerDataCompareIpcHandlers(ipc: Ipc, handlers: Handlers<DataCompareRequests>): void {
    // Only these two are wrapped. The other handlers are registered unchanged.
    const { compare, run } = handlers;
    ipc.handle<DataCompareRequests>(DATA_COMPARE_CHANNELS, {
        ...handlers,
        compare: { lasting: ({ signal, send }, ...given) => compare.lasting({ signal: untilGone(signal), send }, ...given) },
        run: { lasting: ({ signal, send }, ...given) => run.lasting({ signal: untilGone(signal), send }, ...given) },
    });
}
