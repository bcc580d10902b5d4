import type { ConnectionStep } from "../connection-diagnostics/connectionDiagnosticsServiceTypes.ts";

/** An error on the way to a server, with the step that failed. The message says what happened and what to try. */
export class ConnectError extends Error {
    override readonly name: string = "ConnectError";
    readonly step: ConnectionStep;
    readonly what: string;
    readonly advice: string;

    constructor(step: ConnectionStep, what: string, advice: string, options?: ErrorOptions) {
        super(`${what} ${advice}`, options);
        this.step = step;
        this.what = what;
        this.advice = advice;
    }
}

/** Drivers wrap the errors of their socket in their own. Returns the one with the original reason, if there is one. */
export function connectErrorIn(error: unknown): ConnectError | undefined {
    let inner = error;
    for (let depth = 0; depth < 10 && inner instanceof Error; depth++) {
        if (inner instanceof ConnectError) {
            return inner;
        }
        inner = inner.cause ?? (inner instanceof AggregateError ? inner.errors[0] : undefined);
    }
    return undefined;
}
