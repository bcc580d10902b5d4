/*
 * Registers the tools that show, add, remove and clear the messages of a queue. Looking goes
 * through `readStorage`, and everything that alters the queue goes through `changeStorage`.
 * Removing and clearing look at the queue first, so that the question can show the message or the
 * count. Since the queue can move on while the user decides, the removal checks the message's id
 * once more when it is carried out. Questions that quote a message also carry a separate `text`
 * for the record, without the message.
 */
import { z } from "zod";
import { createAreaClient } from "../../areaClient.ts";
import { S5_CHANNELS, type QueueRequests } from "../../azure-storage/queues/requests.ts";
import { counted } from "../../counted.ts";
import { asName } from "../../mcp-server/assistantGate.ts";
import { dataNotice, type ToolTable } from "../../mcp-server/toolTable.ts";
import { accountInput, changeStorage, readStorage, startOf, type StorageToolSurroundings } from "../storageAccess.ts";

/**
 * An empty queue name is refused by the schema, so no tool here has to check for it.
 */
const queueInput = { ...accountInput, queue: z.string().min(1) };
/** The most of each message that is returned, in characters. */
const longestText = 4000;

export function registerS5StorageTools(tools: ToolTable, surroundings: StorageToolSurroundings): void {
    // One client serves all the tools below; each request carries the `call` that it was made for.
    const queues = createAreaClient<QueueRequests>(surroundings.areas, S5_CHANNELS);

    tools.add({
        name: "look_at_queue",
        title: "Look at a queue",
        description: `Shows the first messages of a queue, 32 at most, and removes none.
Returns their texts as they were sent, which may be base64, and about how many there are. ${dataNotice}`,
        input: queueInput,
        reads: true,
        run: ({ account, queue }, call) =>
            readStorage(surroundings, account, call, `Look at queue ${queue}`, async () => {
                // `count` is a number of its own, not the length of `messages`, which holds only
                // the first few. Hence the "About" in the answer.
                const { messages, count } = await queues.look(call, account, queue);
                // The answer's text and its data are both made from this shortened form, so
                // neither contains more than the limit. A message of 5000 characters is cut to
                // 4000, and `startOf` appends its full length.
                const shown = messages.map(({ id, text, taken, addedAt }) => ({
                    id,
                    text: startOf(text, longestText),
                    taken,
                    added: new Date(addedAt).toISOString(),
                }));
                // The message starts on a line of its own, and a blank line separates it from the
                // next, because a text may have several lines itself.
                const lines = shown.map(({ id, text, taken, added }) => `${id}, added ${added}, taken ${counted(taken, "time")}:\n${text}`);
                return { text: [`About ${counted(count, "message")}.`, ...lines].join("\n\n"), data: { messages: shown, count } };
            }),
    });

    tools.add({
        name: "add_queue_message",
        title: "Add a message",
        description: `Adds a message to a queue, once the user has allowed it. Programs that read the queue will act on it.
Returns the queue's name.`,
        input: {
            ...queueInput,
            text: z.string().min(1).max(65_536).describe("Travels exactly so: write base64 where the readers want that"),
            hiddenSeconds: z.number().int().min(0).max(604_800).default(0).describe("How long nobody sees it"),
        },
        reads: false,
        // The user sees the whole message in `shown`, without the limit that applies to looking.
        // `text` names only the queue, and `changeStorage` lets it take the place of `shown` for
        // the record. Without it, the message would be recorded. The part about hiding appears
        // only for more than 0 seconds.
        run: ({ account, queue, text, hiddenSeconds }, call) => {
            const change = {
                title: `Let the assistant add a message to ${asName(queue)}?`,
                button: "Add the message",
                shown: `To the queue ${asName(queue)}${hiddenSeconds > 0 ? `, hidden for ${counted(hiddenSeconds, "second")}` : ""}:\n${text}`,
                text: `Add a message to ${queue}`,
            };
            return changeStorage(surroundings, account, call, change, async () => {
                await queues.add(call, account, queue, text, hiddenSeconds);
                return { text: `The message is in ${queue}.`, data: { queue } };
            });
        },
    });

    tools.add({
        name: "take_queue_message",
        title: "Remove the first message",
        description: `Takes the first message from a queue permanently, once the user has allowed it.
Returns whether it was still the first one. If not, nothing is removed.`,
        input: { ...queueInput, id: z.string().min(1).describe("The message's id, from look_at_queue") },
        reads: false,
        destroys: true,
        async run({ account, queue, id }, call) {
            // Fetches the message itself and not just its id, because the question quotes its
            // text. For an empty queue this gives undefined.
            const first = await readStorage(
                surroundings,
                account,
                call,
                `Look at queue ${queue}`,
                async () => (await queues.look(call, account, queue)).messages[0],
            );
            // An empty queue ends here as well: the id is then undefined, which never equals the
            // given one, as that has at least one character. From here on `first` is known to
            // exist.
            if (first?.id !== id) {
                throw new Error(`This isn't the first message of ${queue} any more. look_at_queue shows which one is.`);
            }
            const change = {
                title: `Let the assistant remove a message from ${asName(queue)}?`,
                button: "Remove it",
                destroys: true,
                shown: `From the queue ${asName(queue)}:\n${first.text}`,
                text: `Remove a message from ${queue}`,
            };
            return changeStorage(surroundings, account, call, change, async () => {
                // The first check was made before the question, and other readers may have taken
                // the message since. So the id is passed along again, and the removal reports
                // whether it took place. Without this, an answer given late could cost a different
                // message. Throwing keeps the call from looking like a success.
                if (!(await queues.takeFirst(call, account, queue, id))) {
                    throw new Error(`Someone else was faster: this message isn't the first of ${queue} any more. Nothing was removed.`);
                }
                return { text: "The message has been removed from the queue.", data: { id } };
            });
        },
    });

    tools.add({
        name: "clear_queue",
        title: "Clear a queue",
        description: `Deletes all messages of a queue, once the user has allowed it.
Returns about how many there were.`,
        input: queueInput,
        reads: false,
        destroys: true,
        async run({ account, queue }, call) {
            // Counted before the question, since its title contains the number. The answer repeats
            // the same number, so messages that arrive while the user decides aren't included in
            // it.
            const { count } = await readStorage(surroundings, account, call, `Count queue ${queue}`, () =>
                queues.look(call, account, queue),
            );
            // There is no separate `text` here: `shown` names only the queue, so it can go into
            // the record as it is.
            const change = {
                title: `Let the assistant delete about ${counted(count, "message")} of ${asName(queue)}?`,
                button: "Delete all messages",
                destroys: true,
                shown: `Delete all messages of the queue ${asName(queue)}`,
            };
            return changeStorage(surroundings, account, call, change, async () => {
                await queues.clear(call, account, queue);
                return { text: `${queue} is empty. It had about ${counted(count, "message")}.`, data: { count } };
            });
        },
    });
}
