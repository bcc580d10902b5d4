import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { QueueMessage } from "./queuePort.ts";

/** The most messages that the service returns at once. */
export const mostPeeked = 32;

export interface QueueState {
    /** The first messages, at most `mostPeeked`. */
    messages: QueueMessage[];
    /** The approximate number of messages. */
    count: number;
}

export interface QueueRequests {
    create: (account: string, queue: string) => void;
    remove: (account: string, queue: string) => void;
    /** Reads the queue without taking any messages. */
    look: (account: string, queue: string) => Lasting<never, QueueState>;
    /** The message is hidden until `hiddenSeconds` have passed. Without `livesSeconds` it never expires. */
    add: (account: string, queue: string, text: string, hiddenSeconds: number, livesSeconds?: number) => void;
    /** Deletes the first message if it still has this id. Otherwise the message stays, and the result is false. */
    takeFirst: (account: string, queue: string, id: string) => boolean;
    clear: (account: string, queue: string) => void;
}

export const S5_CHANNELS = {
    create: "storage:queues:create",
    remove: "storage:queues:remove",
    look: "storage:queues:look",
    add: "storage:queues:add",
    takeFirst: "storage:queues:take-first",
    clear: "storage:queues:clear",
} as const satisfies Channels<QueueRequests>;
