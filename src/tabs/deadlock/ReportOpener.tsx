/*
 * Offers the ways to open a report: a file chooser and, if there are entries for this tab, a menu
 * of servers.
 */
import { useRef, type ReactNode } from "react";
import { MenuButton } from "../../pieces/menus.tsx";
import { deadlockServers } from "./serverDeadlocks.ts";

interface Props {
    tab: string;
    open: (file: File) => void;
    /** Shown above the buttons. */
    children: ReactNode;
}

export function ReportOpener({ tab, open, children }: Props): ReactNode {
    // The file input is hidden, and the visible button opens its dialog by clicking it through
    // this ref.
    const chooser = useRef<HTMLInputElement>(null);
    return (
        <div className="report-opener">
            {children}
            <button type="button" className="push-button" onClick={() => chooser.current!.click()}>
                Open a deadlock report…
            </button>
            {deadlockServers(tab).length > 0 && (
                <MenuButton entries={() => deadlockServers(tab)}>
                    <button type="button" className="plain-button">
                        Read the deadlocks of a server
                    </button>
                </MenuButton>
            )}
            <p>A .xdl file or Extended Events XML. You can also drop the file here, or paste the XML.</p>
            <input
                ref={chooser}
                type="file"
                hidden
                accept=".xdl,.xml"
                onChange={({ target }) => {
                    // The file must be taken out before the value is reset, because the reset
                    // empties the list of chosen files. It is undefined if nothing was chosen, and
                    // open isn't called then.
                    const [file] = target.files!;
                    // Otherwise the same file couldn't be chosen again.
                    target.value = "";
                    if (file) {
                        open(file);
                    }
                }}
            />
        </div>
    );
}
