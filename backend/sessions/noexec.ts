import type { EngineSession, Message, Statement } from "./engineSession.ts";

const changesIt = /\bset\s+noexec\s+o(?:n|ff)\b/i;

/**
 * Tracks whether a session of SQL Server executes statements. After a SET NOEXEC ON, as in scripts that have found a problem, the server only
 * compiles what it gets, even a ROLLBACK, and reports it as completed.
 */
export class Noexec {
    /** Whether the server executes nothing. */
    public isOn = false;
    #isTold = false;

    /** Looks at the setting after a batch. Plans stay as they are, since the server wouldn't turn them off now. */
    public async follow(session: Pick<EngineSession, "run">, { text, withPlan }: Statement): Promise<void> {
        if (changesIt.test(text)) {
            let rows = 0;
            const count = (): undefined => void rows++;
            const succeeded = await session.run(
                { text: "SELECT 1", withPlan },
                { result: () => ({ add: count, end() {} }), message() {}, changed() {} },
            );
            this.isOn = succeeded && rows === 0;
        }
    }

    /** Returns what the log doesn't say yet. */
    public news(): Message | undefined {
        if (this.#isTold === this.isOn) {
            return undefined;
        }
        this.#isTold = this.isOn;
        return this.isOn
            ? {
                  severity: "warning",
                  text: "From here on, the server only checks statements without executing them, because the script has set NOEXEC to ON.",
                  detail: "To execute statements again, run SET NOEXEC OFF.",
              }
            : { severity: "info", text: "From here on, the server executes statements again." };
    }

    /** Each run has a log of its own. */
    public beginLog(): void {
        this.#isTold = false;
    }
}
