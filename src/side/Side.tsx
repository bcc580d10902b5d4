/*
 * Draws the sidebar: a search field and a fold button above the parts listed in `sideParts`. What
 * is typed goes into the shared `useSideFilter` store, and the field takes its text back from
 * there. Arrow down and Enter lead from the field into a tree, which is looked up in the DOM, so
 * the head needs no link to the trees' components.
 */
import type { ReactNode } from "react";
import { IconButton } from "../pieces/buttons.tsx";
import { Guard } from "../pieces/Guard.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { commandNow, hintOf } from "../workspace/commands.ts";
import { sideParts } from "./index.ts";
import { useSideFilter } from "./sideFilter.ts";
import "./side.css";

/** Focuses the first tree with a matching item. */
function focusTree(side: Element): void {
    const trees = [...side.querySelectorAll<HTMLElement>('[role="tree"]')];
    // A filter can leave the first tree empty, and then the focus goes to the next one that has an
    // item. If none has, the first tree gets it, and without a tree nothing happens.
    (trees.find((tree) => tree.querySelector('[role="treeitem"]')) ?? trees[0])?.focus();
}

function SideHead(): ReactNode {
    const { filter } = useSideFilter();
    return (
        <header className="side-head">
            <label className="search">
                <Icon name="search" />
                <input
                    type="search"
                    placeholder="Find an object"
                    aria-label="Find an object"
                    value={filter}
                    onChange={({ target }) => useSideFilter.setState({ filter: target.value })}
                    onKeyDown={({ key, currentTarget }) => {
                        if (key === "ArrowDown" || key === "Enter") {
                            focusTree(currentTarget.closest("nav")!);
                        } else if (key === "Escape") {
                            useSideFilter.setState({ filter: "" });
                        }
                    }}
                />
            </label>
            <IconButton icon="fold" label={hintOf("side")} onClick={() => commandNow("side")!.run()} />
        </header>
    );
}

/** Connections and storage: everything that can be opened. */
export function Side(): ReactNode {
    // Each part has a guard of its own, so a part that fails is replaced by a message and the
    // other one stays.
    return (
        <nav className="side" data-region="side" aria-label="Connections and storage">
            <SideHead />
            <div className="side-parts">
                {sideParts.map((Part, at) => (
                    <Guard key={at} instead={({ message }) => <p className="side-hint">This part could not be shown: {message}</p>}>
                        <Part />
                    </Guard>
                ))}
            </div>
        </nav>
    );
}
