/**
 * The part of the protocol that a page needs to communicate with its host, which shows it in a frame and exchanges JSON-RPC by window
 * messages. `openHost(handlers)` returns `ask`, `notify` and `knows`. Once the host has answered, `knows` shows what the host supports.
 */
export const APP_SDK_SCRIPT = `
function openHost(handlers) {
    const asked = new Map();
    const send = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");
    const host = {
        knows: {},
        notify: (method, params) => send({ method, params }),
        ask: (method, params) => new Promise((resolve, reject) => {
            const id = asked.size + 1;
            asked.set(id, { resolve, reject });
            send({ id, method, params });
        }),
    };
    addEventListener("message", ({ source, data }) => {
        if (source !== parent || data?.jsonrpc !== "2.0") return;
        if (data.method === undefined) {
            const question = asked.get(data.id);
            if (data.error) question?.reject(new Error(data.error.message));
            else question?.resolve(data.result ?? {});
        } else if (data.id !== undefined) {
            const known = data.method === "ping" || data.method === "ui/resource-teardown";
            send({ id: data.id, ...(known ? { result: {} } : { error: { code: -32601, message: "Method not found" } }) });
        } else if (Object.hasOwn(handlers, data.method)) {
            handlers[data.method](data.params ?? {});
        }
    });
    host.ask("ui/initialize", {
        protocolVersion: "2026-01-26",
        appInfo: { name: document.title, version: "1" },
        appCapabilities: {},
    }).then(({ hostCapabilities, hostContext }) => {
        host.knows = hostCapabilities ?? {};
        handlers["ui/notifications/host-context-changed"](hostContext ?? {});
        host.notify("ui/notifications/initialized", {});
        new ResizeObserver(() => {
            const { width, height } = document.documentElement.getBoundingClientRect();
            host.notify("ui/notifications/size-changed", { width: Math.ceil(width), height: Math.ceil(height) });
        }).observe(document.documentElement);
    });
    return host;
}
`;
