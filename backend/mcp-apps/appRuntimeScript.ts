/**
 * Joins a page to its host, which frames it and speaks JSON-RPC by window messages: `startApp(render)` calls
 * `render` with the structured content of the tool's result. What comes from a database is only ever set as text.
 */
export const APP_RUNTIME_SCRIPT = `
const content = document.getElementById("content");
const send = (message) => parent.postMessage({ jsonrpc: "2.0", ...message }, "*");

function showNote(text) {
    content.append(Object.assign(document.createElement("p"), { textContent: text }));
}

function showTable(headings, rows, noun) {
    const shown = rows.slice(0, 500);
    const table = document.createElement("table");
    const head = table.createTHead().insertRow();
    for (const heading of headings) {
        head.append(Object.assign(document.createElement("th"), { textContent: heading }));
    }
    const body = table.createTBody();
    for (const row of shown) {
        const line = body.insertRow();
        for (const value of row) {
            const cell = line.insertCell();
            cell.textContent = cell.title = cellText(value);
            cell.classList.toggle("null", value === null || value === undefined);
        }
    }
    const scroll = Object.assign(document.createElement("div"), { className: "scroll" });
    scroll.append(table);
    content.append(scroll);
    showNote(countNote(shown.length, rows.length, noun));
}

function applyContext(context) {
    const style = document.documentElement.style;
    if (context.theme) style.colorScheme = context.theme;
    for (const [name, value] of Object.entries(context.styles?.variables ?? {})) {
        if (value) style.setProperty(name, value);
    }
}

function reportSize() {
    const { width, height } = document.documentElement.getBoundingClientRect();
    send({ method: "ui/notifications/size-changed", params: { width: Math.ceil(width), height: Math.ceil(height) } });
}

function startApp(render) {
    const handlers = {
        "ui/notifications/host-context-changed": applyContext,
        "ui/notifications/tool-cancelled": () => content.replaceChildren("The call was cancelled."),
        "ui/notifications/tool-result": (result) => {
            content.replaceChildren();
            if (result.isError || !result.structuredContent) {
                showNote((result.content ?? []).map((block) => block.text ?? "").join("\\n") || "The tool gave no result.");
            } else {
                render(result.structuredContent);
            }
        },
    };
    addEventListener("message", ({ source, data }) => {
        if (source !== parent || data?.jsonrpc !== "2.0") return;
        if (data.id === "initialize" && !data.method) {
            applyContext(data.result?.hostContext ?? {});
            send({ method: "ui/notifications/initialized" });
            new ResizeObserver(reportSize).observe(document.documentElement);
        } else if (Object.hasOwn(handlers, data.method ?? "")) {
            handlers[data.method](data.params ?? {});
        } else if (data.method === "ping" || data.method === "ui/resource-teardown") {
            send({ id: data.id, result: {} });
        }
    });
    send({
        id: "initialize",
        method: "ui/initialize",
        params: { protocolVersion: "2026-01-26", appInfo: { name: document.title, version: "1" }, appCapabilities: {} },
    });
}
`;
