import type { QueueClient, QueueServiceClient } from "@azure/storage-queue";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import { inPlaceOf, textsOf } from "./messageTexts.ts";
import type { QueueMessage, QueuePort, TakenMessage } from "./queuePort.ts";
import { mostPeeked } from "./requests.ts";

const forever = -1;

/** These characters are invalid in XML, which the service uses for its answers: the queue would become unreadable. */
const impossible = /[^\t\n\r\u{20}-\u{d7ff}\u{e000}-\u{fffd}\u{10000}-\u{10ffff}]/u;

interface Item {
    messageId: string;
    dequeueCount: number;
    insertedOn: Date;
    expiresOn: Date;
}

/** The year that the service uses for "never". */
const isNever = (expires: Date): boolean => expires.getUTCFullYear() === 9999;

const messageOf = ({ messageId, dequeueCount, insertedOn, expiresOn }: Item, text: string): QueueMessage => ({
    id: messageId,
    text,
    taken: dequeueCount,
    addedAt: insertedOn.getTime(),
    ...(!isNever(expiresOn) && { expiresAt: expiresOn.getTime() }),
});

/** Reads the texts from the raw answer, since the vendor's client changes their line ends. */
const ownTexts = (answer: { _response: { bodyAsText: string } }): string[] => textsOf(answer["_response"].bodyAsText);

/** `service` returns the client of the account that has these queues. */
export function createSdkQueuePort(service: () => Promise<QueueServiceClient>): QueuePort {
    const queueOf = async (name: string): Promise<QueueClient> => (await service()).getQueueClient(name);

    return {
        create: async (queue) => void (await (await queueOf(queue)).create()),
        remove: async (queue) => void (await (await queueOf(queue)).delete()),
        count: async (queue, abortSignal) => (await (await queueOf(queue)).getProperties({ abortSignal })).approximateMessagesCount ?? 0,
        async peek(queue, abortSignal) {
            const answer = await (await queueOf(queue)).peekMessages({ numberOfMessages: mostPeeked, abortSignal });
            const texts = ownTexts(answer);
            return answer.peekedMessageItems.map((item, at) => messageOf(item, texts[at]!));
        },
        async add(queue, text, visibilityTimeout, livesSeconds) {
            const at = text.search(impossible);
            if (at >= 0) {
                throw new StorageRefusal(
                    storageError(
                        "unsupported",
                        `Messages can't contain control characters, and there is one after "${text.slice(Math.max(0, at - 20), at)}". Remove it, or send the text as Base64.`,
                    ),
                );
            }
            const client = await queueOf(queue);
            await inPlaceOf(text, (place) => client.sendMessage(place, { visibilityTimeout, messageTimeToLive: livesSeconds ?? forever }));
        },
        async take(queue, visibilityTimeout) {
            const answer = await (await queueOf(queue)).receiveMessages({ numberOfMessages: 1, visibilityTimeout });
            const [item] = answer.receivedMessageItems;
            return item && { ...messageOf(item, ownTexts(answer)[0]!), receipt: item.popReceipt };
        },
        // Without a new text, the message keeps its text.
        giveBack: async (queue, { id, receipt }: TakenMessage) =>
            void (await (await queueOf(queue)).updateMessage(id, receipt, undefined, 0)),
        delete: async (queue, { id, receipt }) => void (await (await queueOf(queue)).deleteMessage(id, receipt)),
        async clear(queue) {
            const client = await queueOf(queue);
            for (;;) {
                try {
                    await client.clearMessages();
                    return;
                } catch (error) {
                    // One request only deletes a part of a long queue, and the service then expects the next one.
                    if ((serviceError(error) as StorageError).code !== "OperationTimedOut") {
                        throw error;
                    }
                }
            }
        },
    };
}
