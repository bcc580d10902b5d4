import type { ReactNode } from "react";
import { callText, type AgentCall } from "../../backend/job-scheduler/mssql/agentCalls.ts";
import { Icon } from "../pieces/Icon.tsx";
import { keepFree } from "../pieces/toasts.tsx";
import { SqlText } from "../tables/SqlText.tsx";

const kinds = { add: "new", change: "changed", drop: "deleted" } as const;
const signs = { add: "+", change: "~", drop: "−" } as const;

interface Props {
    title: string;
    /** What happened behind the user's back, or why the server refused. */
    news: string | undefined;
    calls: readonly AgentCall[];
    /** What can be changed, where it stands in no page of its own. */
    fields?: ReactNode;
    /** The buttons. */
    children: ReactNode;
}

/** What will happen at the Agent, as the very statements, and the button that does it. */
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
