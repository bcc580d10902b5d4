export interface QueueMessage {
    id: string;
    /** Exactly as it is sent. Many programs write base64. */
    text: string;
    /** How often the message was taken and not deleted. */
    taken: number;
    /** In milliseconds since 1970. */
    addedAt: number;
    /** Missing if the message never expires. */
    expiresAt?: number;
}

/** A message that is hidden from others for a while. The receipt is needed to delete it or to put it back. */
export interface TakenMessage extends QueueMessage {
    receipt: string;
}

/** The operations on one account's queues. */
export interface QueuePort {
    create(queue: string): Promise<void>;
    remove(queue: string): Promise<void>;
    /** Approximate: the service doesn't know the exact number. */
    count(queue: string, signal: AbortSignal): Promise<number>;
    /** Returns the first messages without taking them, at most 32. */
    peek(queue: string, signal: AbortSignal): Promise<QueueMessage[]>;
    add(queue: string, text: string, hiddenSeconds: number, livesSeconds: number | undefined): Promise<void>;
    /** Returns nothing if no message is visible now. */
    take(queue: string, hiddenSeconds: number): Promise<TakenMessage | undefined>;
    giveBack(queue: string, message: TakenMessage): Promise<void>;
    delete(queue: string, message: TakenMessage): Promise<void>;
    clear(queue: string): Promise<void>;
}
