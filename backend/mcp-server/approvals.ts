import { randomUUID } from "node:crypto";
import type { Approval } from "./requests.ts";

export interface Approvals {
    waiting(): Promise<Approval[]>;
    onChange(listener: () => void): () => void;
    /** Nothing happens for one that nobody waits for any more. */
    answer(id: string, allowed: boolean): void;
    /** Settles when the user has answered. Rejects, and takes the question back, when the caller has given up. */
    ask(approval: Omit<Approval, "id">, signal: AbortSignal): Promise<boolean>;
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
        answer: (id, allowed) => asked.get(id)?.answer(allowed),
        async ask(question, signal) {
            signal.throwIfAborted();
            const id = randomUUID();
            let giveUp: (() => void) | undefined;
            try {
                return await new Promise<boolean>((answer, reject) => {
                    giveUp = () => reject(signal.reason as Error);
                    signal.addEventListener("abort", giveUp);
                    asked.set(id, { approval: { id, ...question }, answer });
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
