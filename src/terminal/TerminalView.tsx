/*
 * Shows a terminal that outlives this component. Mounting takes the element that `terminalOf`
 * finds or creates, puts it into the component's place, fits it to the space and reports a handle.
 * Unmounting only takes the element out again, so the shell and its output go on. The context menu
 * looks up the same terminal by the tab's id.
 */
import { useEffect, useRef, type ReactNode } from "react";
import { openMenu } from "../pieces/menus.tsx";
import { terminalOf } from "./terminals.ts";

/** What the component that shows a terminal can do with it. */
export interface TerminalHandle {
    focus: () => void;
    clear: () => void;
}
import { mayTakeKeys } from "../workspace/focus.ts";

interface Props {
    id: string;
    folder: string;
    /** Called with the handle when the terminal is ready, and with null when it is no longer shown. */
    onHandle: (handle: TerminalHandle | null) => void;
}

export default function TerminalView({ id, folder, onHandle }: Props): ReactNode {
    const place = useRef<HTMLDivElement>(null);
    useEffect(() => {
        const { terminal, fit, element } = terminalOf(id, folder);
        place.current!.append(element);
        // xterm is opened once, at the first mounting. Later ones find `terminal.element` set and
        // only move the element, with its output, to the new place.
        if (!terminal.element) {
            terminal.open(element);
        }
        // Without the check of the width, a place that is hidden would shrink the terminal to a
        // few columns, and the shell would be told of that size.
        const resize = new ResizeObserver(() => place.current && place.current.clientWidth > 0 && fit.fit());
        resize.observe(place.current!);
        fit.fit();
        if (mayTakeKeys(place.current!)) {
            terminal.focus();
        }
        onHandle({ focus: () => terminal.focus(), clear: () => terminal.clear() });
        return () => {
            resize.disconnect();
            element.remove();
            onHandle(null);
        };
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the folder and the listener are those of the beginning
    }, [id]);
    return (
        <div
            ref={place}
            className="terminal-view"
            data-shell
            onContextMenu={(event) => {
                const { terminal } = terminalOf(id, folder);
                openMenu(event, [
                    {
                        label: "Copy",
                        icon: "copy",
                        keys: "Ctrl+Shift+C",
                        ...(!terminal.hasSelection() && { why: "nothing is chosen" }),
                        run: () => void navigator.clipboard.writeText(terminal.getSelection()),
                    },
                    {
                        label: "Paste",
                        icon: "import",
                        keys: "Ctrl+Shift+V",
                        run: () => void navigator.clipboard.readText().then((text) => terminal.paste(text)),
                    },
                    null,
                    { label: "Clear", icon: "delete", run: () => terminal.clear() },
                ]);
            }}
        />
    );
}
