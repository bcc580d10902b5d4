/*
 * Shows a tab's terminal and passes the focus on to it, through the handle that the lazily loaded
 * view hands over.
 */
import { lazy, useRef, type ReactNode } from "react";
import type { TabProps } from "../tabs/tabKind.ts";
import type { TerminalState } from "./terminalTab.tsx";
import type { TerminalHandle } from "./TerminalView.tsx";
import "./terminal.css";

const TerminalView = lazy(() => import("./TerminalView.tsx"));

export default function TerminalPage({ id, state }: TabProps<TerminalState>): ReactNode {
    // Null until the view has mounted and again after it is gone. Focus that arrives then stays on
    // the outer element.
    const handle = useRef<TerminalHandle | null>(null);
    return (
        // The terminal gets its keys through a field of its own.
        <div
            className="terminal-page"
            data-region="content"
            data-focus
            tabIndex={-1}
            onFocus={({ target, currentTarget }) => target === currentTarget && handle.current?.focus()}
        >
            <TerminalView id={id} folder={state.folder} onHandle={(given) => (handle.current = given)} />
        </div>
    );
}
