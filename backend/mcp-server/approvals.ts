import { createHash, randomUUID } from "node:crypto";
import type { Approval } from "./requests.ts";

export interface Approvals {
    waiting(): Promise<Approval[]>;
    onChange(listener: () => void): () => void;
    /**
     * `seal` identifies the question as the user saw it. An answer is ignored if nobody is waiting for it any more, and it can't allow
     * anything other than what was shown.
     */
    answer(id: string, allowed: boolean, seal: string): void;
    /** Settles when the user has answered. If the caller gives up, rejects and withdraws the question. */
    ask(approval: Omit<Approval, "id" | "seal">, signal: AbortSignal): Promise<boolean>;
}

export function createApprovals(): Approvals {
    const asked = new Map<string, { approval: Approval; answer: (allowed: boolean) => void }>();
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());
    return {
        waiting: async () => [...asked.values()].map(({ approval }) => approval),
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        answer(id, allowed, seal) {
            const question = asked.get(id);
            if (question && allowed && question.approval.seal !== seal) {
                throw new Error("This isn't what you were shown, so nothing was run.");
            }
            question?.answer(allowed);
        },
        async ask(question, signal) {
            signal.throwIfAborted();
            const id = randomUUID();
            const seal = createHash("sha256").update(JSON.stringify(question)).digest("base64url");
            let giveUp: (() => void) | undefined;
            try {
                return await new Promise<boolean>((answer, reject) => {
                    giveUp = () => reject(signal.reason as Error);
                    signal.addEventListener("abort", giveUp);
                    asked.set(id, { approval: { id, seal, ...question }, answer });
                    tell();
                });
            } finally {
                signal.removeEventListener("abort", giveUp!);
                asked.delete(id);
                tell();
            }
        },
    };
}
