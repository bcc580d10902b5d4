import type { ReactNode } from "react";
import { callText, type AgentCall } from "../../backend/job-scheduler/mssql/agentCalls.ts";
import { Icon } from "../pieces/Icon.tsx";
import { keepFree } from "../pieces/toasts.tsx";
import { SqlText } from "../tables/SqlText.tsx";

const kinds = { add: "new", change: "changed", drop: "deleted" } as const;
const signs = { add: "+", change: "~", drop: "−" } as const;

interface Props {
    title: string;
    /** What has changed on the server in the meantime, or why the server refused. */
    news: string | undefined;
    calls: readonly AgentCall[];
    /** Fields for editing, if there is no separate page for them. */
    fields?: ReactNode;
    /** The buttons. */
    children: ReactNode;
}

/** Shows the exact statements that will run on the server, next to the button that runs them. */
export function WaitingCalls({ title, news, calls, fields, children }: Props): ReactNode {
    return (
        <section ref={keepFree} className="panel waiting-calls" data-region="panel" aria-label="Unsaved changes">
            <div className="panel-head">
                <h2>{title}</h2>
                <span className="push" />
                {children}
            </div>
            {news !== undefined && (
                <p className="warning" role="alert">
                    <Icon name="warning" />
                    <span>{news}</span>
                </p>
            )}
            {fields}
            <ul className="statements" tabIndex={0}>
                {calls.map((call, at) => (
                    <li key={at} data-change={kinds[call.does]}>
                        <i role="img" aria-label={kinds[call.does]}>
                            {signs[call.does]}
                        </i>
                        <div>
                            <pre>
                                <SqlText text={callText(call)} />
                            </pre>
                        </div>
                    </li>
                ))}
            </ul>
        </section>
    );
}
