/*
 * Draws the panel that stands where results will appear, with the key that runs the sample query
 * and three ways to go on. It keeps no state: its buttons hand over to the connection form, to a
 * new tab with more sample queries, or to the command that opens a file.
 */
import type { ReactNode } from "react";
import { openForm } from "../connections/connectionMenu.ts";
import { Icon } from "../pieces/Icon.tsx";
import { commandNow } from "../workspace/commands.ts";
import { shownKeys } from "../workspace/keys.ts";
import { openMoreQueries } from "./firstLook.ts";
import "./welcome.css";

/** Shown in place of results until there are some. */
export function Welcome(): ReactNode {
    // The openFile command is looked up at the click, not while drawing, and nothing happens if
    // there is none then. openMoreQueries can be passed directly because it ignores its arguments,
    // whereas openForm is wrapped so that it doesn't receive the click event.
    return (
        <section className="welcome" data-region="panel" aria-label="Welcome">
            <p className="welcome-line">
                Press <kbd className="key">{shownKeys("Ctrl+Enter")}</kbd> to run this query on the sample shop.
            </p>
            <p className="muted">It is a small database on this computer. Change whatever you like; you can reset it from its menu.</p>
            <ul>
                <li>
                    <button type="button" className="choice" onClick={() => openForm()}>
                        <Icon name="connection" />
                        Connect to your database…
                    </button>
                </li>
                <li>
                    <button type="button" className="choice" onClick={openMoreQueries}>
                        <Icon name="script" />
                        More questions for the sample shop
                    </button>
                </li>
                <li>
                    <button type="button" className="choice" onClick={() => commandNow("openFile")?.run()}>
                        <Icon name="open" />
                        Open a script…
                        <kbd>{shownKeys("Ctrl+O")}</kbd>
                    </button>
                </li>
            </ul>
        </section>
    );
}
