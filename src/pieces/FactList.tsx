import type { ReactNode } from "react";

/** A list of labels and values, one per line. A fact without a value is left out. */
export const FactList = ({ facts }: { facts: readonly (readonly [label: string, value: ReactNode])[] }): ReactNode => (
    <dl className="facts selectable">
        {facts
            .filter(([, value]) => value !== undefined)
            .map(([label, value]) => (
                <div key={label}>
                    <dt>{label}</dt>
                    <dd>{value}</dd>
                </div>
            ))}
    </dl>
);
