import type { Ipc } from "../../desktop/ipc.ts";
import type { ConnectionStore } from "./connectionStore.ts";
import { CONNECTION_CHANNELS, type ConnectionRequests } from "./requests.ts";

export function registerConnectionsIpcHandlers(ipc: Ipc, store: ConnectionStore): void {
    ipc.handle<ConnectionRequests>(CONNECTION_CHANNELS, {
        watch: {
            async lasting({ signal, send }) {
                let wake: (() => void) | undefined;
                const stop = store.onChange(() => wake?.());
                signal.addEventListener("abort", () => wake?.());
                while (!signal.aborted) {
                    const changed = new Promise<void>((resolve) => {
                        wake = resolve;
                    });
                    await send(await store.state());
                    await changed;
                }
                stop();
            },
        },
        save: store.save,
        remove: store.remove,
        answer: store.answer,
    });
}
