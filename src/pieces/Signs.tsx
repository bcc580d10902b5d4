import type { ReactNode } from "react";
import { engines, type EngineId } from "../../language/engines.ts";
import { Icon, type IconName } from "./Icon.tsx";

/** Everything with a two-letter badge. */
export type SignedId = EngineId | "azure";

const signed: Record<SignedId, { name: string; letters: string }> = { ...engines, azure: { name: "Azure Storage", letters: "AZ" } };

/** The engine's two letters, in outline while there is no connection. */
export function EngineSign({ engine, isConnected = true }: { engine: SignedId; isConnected?: boolean }): ReactNode {
    const { name, letters } = signed[engine];
    const label = isConnected ? name : `${name}, not connected`;
    return (
        <i
            className="engine"
            data-off={!isConnected || undefined}
            style={{ "--hue": `var(--${engine})` } as object}
            role="img"
            aria-label={label}
        >
            {letters}
        </i>
    );
}

interface BadgeProps {
    /** "error" for danger, "pending" for something that is waiting, "full" for the one that stands out. */
    kind?: "error" | "pending" | "full";
    icon?: IconName;
    children: ReactNode;
}

export function Badge({ kind, icon, children }: BadgeProps): ReactNode {
    return (
        <span className="badge" data-kind={kind}>
            {icon && <Icon name={icon} />}
            {children}
        </span>
    );
}

/** A spinning ring. The text next to it, or the label, says what it is waiting for. */
export function Ring({ label }: { label?: string }): ReactNode {
    return <i className="ring" role={label === undefined ? undefined : "img"} aria-label={label} />;
}

const marks = {
    running: <Ring label="Running" />,
    changed: <i className="changed-mark" role="img" aria-label="Not saved" />,
    uncommitted: <i className="changed-mark" role="img" aria-label="Not committed" />,
    stopped: <i className="changed-mark stopped-mark" role="img" aria-label="Stopped by the debugger" />,
    waiting: <i className="changed-mark" role="img" aria-label="Waiting for your answer" />,
    failed: (
        <i className="failed-mark">
            <Icon name="failed" label="Failed" />
        </i>
    ),
};

export const Mark = ({ kind }: { kind: keyof typeof marks }): ReactNode => marks[kind];

/** A progress bar, from 0 to 1. */
export function Track({ share, label }: { share: number; label: string }): ReactNode {
    const percent = Math.round(share * 100);
    return (
        <span className="track" role="progressbar" aria-label={label} aria-valuenow={percent}>
            <i style={{ width: `${percent}%` }} />
        </span>
    );
}
