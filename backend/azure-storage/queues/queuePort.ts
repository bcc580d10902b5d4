export interface QueueMessage {
    id: string;
    /** Exactly as it travels; many programs put base64 there. */
    text: string;
    /** How often it was taken and came back. */
    taken: number;
    /** In milliseconds since 1970. */
    addedAt: number;
    /** Missing for one that never goes by itself. */
    expiresAt?: number;
}

/** A message that nobody else sees for a while. Whoever has the receipt can take it out or give it back. */
export interface TakenMessage extends QueueMessage {
    receipt: string;
}

/** The operations on one account's queues. */
export interface QueuePort {
    create(queue: string): Promise<void>;
    remove(queue: string): Promise<void>;
    /** About; the service doesn't know it exactly. */
    count(queue: string, signal: AbortSignal): Promise<number>;
    /** The first ones, without taking any: the service shows 32 at most. */
    peek(queue: string, signal: AbortSignal): Promise<QueueMessage[]>;
    add(queue: string, text: string, hiddenSeconds: number, livesSeconds: number | undefined): Promise<void>;
    /** Nothing when none can be seen just now. */
    take(queue: string, hiddenSeconds: number): Promise<TakenMessage | undefined>;
    giveBack(queue: string, message: TakenMessage): Promise<void>;
    delete(queue: string, message: TakenMessage): Promise<void>;
    clear(queue: string): Promise<void>;
}
