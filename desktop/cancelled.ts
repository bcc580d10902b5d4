/** The reason to abort with when a result is no longer wanted. `wasCancelled` recognizes it in every process. */
export class Cancelled extends Error {
    public override readonly name = "Cancelled";
    public constructor() {
        super("This was cancelled.");
    }
}

/** Whether something failed only because it was cancelled. Errors from other processes have their name in `kind`. */
export function wasCancelled(error: unknown): boolean {
    const { name, kind = name } = (error ?? {}) as { name?: unknown; kind?: unknown };
    return kind === "Cancelled";
}
