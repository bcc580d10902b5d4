export interface OutcomeError {
    /** A short, fixed code with which callers distinguish errors. */
    kind: string;
    /** A complete sentence for the user. */
    message: string;
}

/** A result with its own name, or the reason why there is none: `Outcome<{ report: DeadlockReport }>`. */
export type Outcome<Result> = ({ ok: true } & Result) | { ok: false; error: OutcomeError };

export const refused = (error: OutcomeError): { ok: false; error: OutcomeError } => ({ ok: false, error });
