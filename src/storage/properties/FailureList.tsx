import type { ReactNode } from "react";

/** Lists the files for which an operation failed, as far as they are known, with the reasons. */
export function FailureList({ failures, failed }: { failures: readonly { path: string; message: string }[]; failed: number }): ReactNode {
    return (
        <ul className="change-failures selectable">
            {failures.map(({ path, message }) => (
                <li key={path}>
                    <b>{path}</b> <small>{message}</small>
                </li>
            ))}
            {failed > failures.length && <li>And {(failed - failures.length).toLocaleString("en")} more.</li>}
        </ul>
    );
}
