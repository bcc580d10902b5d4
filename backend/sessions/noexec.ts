import type { EngineSession, Message, Statement } from "./engineSession.ts";

/**
 * After a SET NOEXEC ON, SQL Server only compiles what it gets, even a ROLLBACK. If the script was stopped before it could undo that, this
 * does so. If the script has left it that way, this returns a warning, because the server reports the statements as completed.
 */
export async function endNoexec(
    session: Pick<EngineSession, "run">,
    ran: readonly Statement[],
    rest: readonly Statement[],
): Promise<Message | undefined> {
    if (!ran.some(({ text }) => /\bset\s+noexec\s+on\b/i.test(text))) {
        return undefined;
    }
    const wasStopped = rest.some(({ text }) => /\bset\s+noexec\s+off\b/i.test(text));
    let rows = 0;
    const count = (): undefined => void rows++;
    const succeeded = await session.run(
        { text: wasStopped ? "SET NOEXEC OFF" : "SELECT 1" },
        { result: () => ({ add: count, end() {} }), message() {}, changed() {} },
    );
    return succeeded && !wasStopped && rows === 0
        ? {
              severity: "warning",
              text: "From now on, the server checks this tab's statements without executing them, because the script has set NOEXEC to ON.",
              detail: "To execute statements again, run SET NOEXEC OFF.",
          }
        : undefined;
}
