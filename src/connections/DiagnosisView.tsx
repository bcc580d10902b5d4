import { useEffect, useRef, type ReactNode } from "react";
import type { ConnectionStep, Remedy, StepReport } from "../../backend/connection-diagnostics/connectionDiagnosticsServiceTypes.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import type { Trial } from "./connectionForms.ts";

const names = {
    name: "Address",
    proxy: "Proxy",
    tunnel: "Tunnel",
    port: "Port",
    tls: "Encryption",
    "sign-in": "Sign-in",
    database: "Database",
} as const satisfies Record<ConnectionStep, string>;

const signs = {
    open: <Icon name="less" label="Not tested" />,
    running: <Ring label="Testing" />,
    done: <Icon name="done" label="Works" />,
    failed: <Icon name="failed" label="Failed" />,
} as const satisfies Record<StepReport["state"], ReactNode>;

function textOf({ step, state, text }: StepReport, isOver: boolean): string {
    return text ?? (state === "open" && isOver ? (step === "sign-in" ? "Not tested: no password was sent" : "Not tested") : "");
}

function reportOf({ steps, diagnosis }: Trial): string {
    const { what = "", advice = "", detail = "" } = diagnosis?.problem ?? {};
    const lines = steps.map((step) => `${names[step.step]}: ${textOf(step, true) || step.state}`);
    return [diagnosis?.server ?? what, advice, detail, "", ...lines].join("\n").trim();
}

async function copyReport(trial: Trial): Promise<void> {
    await navigator.clipboard.writeText(reportOf(trial));
    tell("Report copied.");
}

/** Shows the progress of a test, and the solution if it fails. */
export function DiagnosisView({ trial, onRemedy }: { trial: Trial; onRemedy: (remedy: Remedy) => void }): ReactNode {
    const { steps, diagnosis } = trial;
    const problem = diagnosis?.problem;
    const section = useRef<HTMLElement>(null);
    // In a small window, it is below the form.
    useEffect(() => void section.current!.scrollIntoView({ block: "nearest" }), [diagnosis]);
    return (
        <section ref={section} className="diagnosis selectable" aria-label="Test" aria-live="polite">
            {problem ? (
                <>
                    <h2 className="failed">{problem.what}</h2>
                    <p>{problem.advice}</p>
                    {problem.remedies.map((remedy, at) => (
                        <p key={remedy.label}>
                            <button type="button" className={at === 0 ? "push-button" : "plain-button"} onClick={() => onRemedy(remedy)}>
                                {remedy.label}
                            </button>
                        </p>
                    ))}
                </>
            ) : (
                <h2>{diagnosis ? `${diagnosis.server} answered.` : "Testing…"}</h2>
            )}
            <ol className="steps">
                {steps.map((step) => (
                    <li key={step.step} data-state={step.state}>
                        {signs[step.state]}
                        <b>{names[step.step]}</b>
                        <span>{step.state === "failed" ? "" : textOf(step, diagnosis !== undefined)}</span>
                    </li>
                ))}
            </ol>
            {problem?.detail && <p className="server-words">{problem.detail}</p>}
            {diagnosis && (
                <button type="button" className="link" onClick={() => void copyReport(trial)}>
                    Copy the full report
                </button>
            )}
        </section>
    );
}
