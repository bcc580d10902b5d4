import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { QueueMessage } from "./queuePort.ts";

export interface QueueState {
    /** The first ones, 32 at most. */
    messages: QueueMessage[];
    /** About how many there are. */
    count: number;
}

export interface QueueRequests {
    create: (account: string, queue: string) => void;
    remove: (account: string, queue: string) => void;
    /** Takes nothing out. */
    look: (account: string, queue: string) => Lasting<never, QueueState>;
    /** Nobody sees the message before `hiddenSeconds` have passed. Without `livesSeconds` it stays until it is taken. */
    add: (account: string, queue: string, text: string, hiddenSeconds: number, livesSeconds?: number) => void;
    /** Takes the first message out if it is still the one with this id. Answers false for another, which stays. */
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
