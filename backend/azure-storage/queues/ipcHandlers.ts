/*
 * Answers the requests about queues by passing each one to the port of its account, which is
 * created anew for each call. Most requests are a single call on the port. Deleting the first
 * message takes several steps, because other programs may use the queue at the same time.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import { untilDone } from "../lostAnswers.ts";
import type { StorageTools } from "../storageAreas.ts";
import type { QueuePort } from "./queuePort.ts";
import type { QueueRequests } from "./requests.ts";
import { createSdkQueuePort } from "./sdkQueuePort.ts";

export { S5_CHANNELS } from "./requests.ts";

/** How long a message is hidden from others while its id is checked before it is deleted. In seconds. */
const holdSeconds = 30;

export function createS5Handlers(
    { clients }: Pick<StorageTools, "clients">,
    portOf: (account: string) => QueuePort = (account) => createSdkQueuePort(() => clients.queue(account)),
): Handlers<QueueRequests> {
    return {
        create: (account, queue) => untilDone(portOf(account).create(queue)),
        remove: (account, queue) => untilDone(portOf(account).remove(queue)),
        look: {
            async lasting({ signal }, account, queue) {
                const port = portOf(account);
                // Both reads run at once, so the count can differ from the messages if the queue
                // changes between them. If one fails, the whole request fails.
                const [messages, count] = await Promise.all([port.peek(queue, signal), port.count(queue, signal)]);
                return { messages, count };
            },
        },
        add: (account, queue, text, hiddenSeconds, livesSeconds) => portOf(account).add(queue, text, hiddenSeconds, livesSeconds),
        async takeFirst(account, queue, id) {
            const port = portOf(account);
            // A message that is taken and given back goes to the end of the queue.
            const [first] = await port.peek(queue, new AbortController().signal);
            // In an empty queue `first` is undefined, which also ends here without taking
            // anything.
            if (first?.id !== id) {
                return false;
            }
            // Another program may have been quicker since the peek. If the queue held A and B and
            // A was wanted, this can return B, which is given back, and the result is false.
            const message = await port.take(queue, holdSeconds);
            if (message && message.id !== id) {
                await port.giveBack(queue, message);
            }
            if (message?.id !== id) {
                return false;
            }
            // Deleting needs the receipt that only `take` returns, so the peeked message wouldn't
            // be enough.
            await port.delete(queue, message);
            return true;
        },
        clear: (account, queue) => portOf(account).clear(queue),
    };
}
