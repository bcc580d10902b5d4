export interface OutcomeError {
    /** Short and fixed: for code that tells refusals apart. */
    kind: string;
    /** A whole sentence for the user. */
    message: string;
}

/** A result under its own name, or why there is none: `Outcome<{ report: DeadlockReport }>`. */
export type Outcome<Result> = ({ ok: true } & Result) | { ok: false; error: OutcomeError };

export const refused = (error: OutcomeError): { ok: false; error: OutcomeError } => ({ ok: false, error });
