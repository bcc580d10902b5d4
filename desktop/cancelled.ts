/** Why something stopped that its asker no longer wanted. Abort with it, and `wasCancelled` knows it in every process. */
export class Cancelled extends Error {
    public override readonly name = "Cancelled";
    public constructor() {
        super("This was cancelled.");
    }
}

/** Whether something failed only because its asker cancelled it. Between processes an error keeps its name as its `kind`. */
export function wasCancelled(error: unknown): boolean {
    const { name, kind = name } = (error ?? {}) as { name?: unknown; kind?: unknown };
    return kind === "Cancelled";
}
