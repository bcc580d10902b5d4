import { useState, type ReactNode } from "react";

declare global {
    /**
     * Set by the start page, whose own spinner plays these patterns first. Each has five rows of five dots. A dot has its delay in
     * milliseconds, or "-" if it is hidden.
     */
    var dotPatterns: readonly string[];
}

/** A matrix of 25 dots that plays one of ten patterns, for work that takes a while. */
export function RandomDotmSpinner({ size = 20, color = "currentColor" }: { size?: number; color?: string }): ReactNode {
    const [pattern] = useState(() => dotPatterns[Math.floor(Math.random() * dotPatterns.length)]!);
    return (
        <span className="dots" style={{ width: size, height: size, color }} role="img" aria-label="Working">
            {pattern.split(/[ |]+/).map((delay, at) => (
                <i key={at} style={delay === "-" ? { visibility: "hidden" } : { animationDelay: `${delay}ms` }} />
            ))}
        </span>
    );
}
