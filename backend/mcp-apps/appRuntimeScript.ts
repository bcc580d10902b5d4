/**
 * Shows the result of a tool. `startApp(render, next)` calls `render` with the structured content. `next` names the call that loads more of
 * it and defines how the two are joined. Anything from a database is only ever inserted as text.
 */
export const APP_RUNTIME_SCRIPT = `
const content = document.getElementById("content");

function showNote(text) {
    const note = Object.assign(document.createElement("p"), { textContent: text });
    content.append(note);
    return note;
}

function showTable(headings, rows) {
    const table = document.createElement("table");
    const numbers = headings.map((_, at) => isNumbers(rows.map((row) => row[at])));
    const head = table.createTHead().insertRow();
    headings.forEach((heading, at) => {
        const cell = Object.assign(document.createElement("th"), { textContent: heading });
        cell.classList.toggle("number", numbers[at]);
        head.append(cell);
    });
    const body = table.createTBody();
    for (const row of rows) {
        const line = body.insertRow();
        row.forEach((value, at) => {
            const cell = line.insertCell();
            cell.textContent = cell.title = cellText(value);
            cell.classList.toggle("null", value === null || value === undefined);
            cell.classList.toggle("number", numbers[at]);
        });
    }
    const scroll = Object.assign(document.createElement("div"), { className: "scroll", tabIndex: 0 });
    scroll.append(table);
    content.append(scroll);
}

function applyContext(context) {
    const style = document.documentElement.style;
    if (context.theme) style.colorScheme = context.theme;
    for (const [name, value] of Object.entries(context.styles?.variables ?? {})) {
        if (value) style.setProperty(name, value);
    }
}

function startApp(render, next) {
    let given = {};

    function show(data) {
        const place = document.querySelector(".scroll")?.scrollTop ?? 0;
        content.replaceChildren();
        const note = render(data);
        const more = next?.(given, data);
        if (more && host.knows.serverTools) {
            const button = Object.assign(document.createElement("button"), { textContent: "Show more rows" });
            button.onclick = async () => {
                button.disabled = true;
                try {
                    const result = await host.ask("tools/call", more.call);
                    if (result.isError || !result.structuredContent) throw new Error(textOf(result));
                    show(more.join(result.structuredContent));
                } catch (error) {
                    button.disabled = false;
                    note.textContent = "No more rows came: " + error.message;
                }
            };
            note.append(" ", button);
        }
        document.querySelector(".scroll")?.scrollTo(0, place);
    }

    const host = openHost({
        "ui/notifications/host-context-changed": applyContext,
        "ui/notifications/tool-cancelled": () => content.replaceChildren("The call was cancelled."),
        "ui/notifications/tool-input": (input) => { given = input.arguments ?? {}; },
        "ui/notifications/tool-result": (result) => {
            if (result.isError || !result.structuredContent) {
                content.replaceChildren();
                showNote(textOf(result) || "The tool gave no result.");
            } else {
                show(result.structuredContent);
            }
        },
    });
}
`;
