import type { Answer, Failure, Part } from "./requests.ts";

interface Open {
    resolve: (answer: never) => void;
    reject: (error: Error) => void;
    onPart?: (part: never) => void;
}

/** An error of another process, with everything that is known about it here. */
export const errorOf = (failure: Failure): Error & Failure => Object.assign(new Error(failure.message), failure);

/** Questions to another process that have no answer yet. A question and its answer carry the same id. */
export class OpenQuestions {
    private readonly open = new Map<number, Open>();
    private lastId = 0;

    public get size(): number {
        return this.open.size;
    }

    public add<Expected, Piece = unknown>(onPart?: (part: Piece) => void): { id: number; answer: Promise<Expected> } {
        const id = ++this.lastId;
        const answer = new Promise<Expected>((resolve, reject) => {
            this.open.set(id, { resolve, reject, onPart });
        });
        return { id, answer };
    }

    public has(id: number): boolean {
        return this.open.has(id);
    }

    public take(message: Answer | Part): void {
        const one = this.open.get(message.id);
        if ("part" in message) {
            one?.onPart?.(message.part as never);
            return;
        }
        this.open.delete(message.id);
        if (message.failure) {
            one?.reject(errorOf(message.failure));
        } else {
            one?.resolve(message.answer as never);
        }
    }

    /** Nobody waits for the answer any more. The promise never settles. */
    public drop(id: number): void {
        this.open.delete(id);
    }

    /** No more answers will come. */
    public fail(error: Error): void {
        const all = [...this.open.values()];
        this.open.clear();
        all.forEach(({ reject }) => reject(error));
    }
}
