/*
 * Carries out the changes that a user can make to a queue: adding, taking out and clearing
 * messages, and creating or deleting the queue itself. Each one first gathers input or consent in
 * a dialog, then sends its request through `queueRequests`, and reads the queue or the account's
 * lists again so that the window shows the result. What the dialogs say about messages comes from
 * the last stored reading, except when a queue is deleted, which looks at the queue anew. Failures
 * end up in a toast through `change`, except in `addMessage`, which returns them to its dialog so
 * that nothing typed is lost.
 */
import type { StorageAccount } from "../../../backend/azure-storage/accounts/storageAccount.ts";
import type { Failure } from "../../../desktop/requests.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { readContents } from "../accountContents.ts";
import { closeTabsOf } from "../closeTabsOf.ts";
import { decoded, encoded, messageFormOf, messagesOf, queueRequests, readQueue, type QueuePlace } from "./queueMessages.ts";
import { openQueue } from "./openQueue.ts";

/**
 * Errors end here, so callers can start the work with `void` and no rejection goes unhandled. A
 * step that throws also skips the steps after it in `work`, which is why success is only reported
 * after the request.
 */
async function change(work: () => Promise<void>): Promise<void> {
    try {
        await work();
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

/** In bytes, in the encoding that the queue stores. */
const largestMessage = 64 * 1024;

/** Why a message with these values is invalid. */
function whatIsWrong(text: string, ...times: number[]): string | undefined {
    // Bytes count here, not characters: "é" is one character but takes two bytes in UTF-8.
    const size = new TextEncoder().encode(text).length;
    // The size is checked first, so a message that is too long hides a mistake in the times. A
    // time that isn't a number arrives as NaN, and since NaN >= 0 is false, it is rejected
    // together with negative ones.
    return size > largestMessage
        ? `The message takes ${size.toLocaleString("en")} bytes, but the queue accepts ${largestMessage.toLocaleString("en")} at most. Make it shorter.`
        : times.every((time) => time >= 0)
          ? undefined
          : "Give the times as numbers, or leave them empty.";
}

/** If a message can't be added, the dialog opens again with everything that was typed, and with `why`. */
export async function addMessage(place: QueuePlace, typed?: ReadonlyMap<string, string>, why?: string): Promise<void> {
    // The form is determined anew on each call, so it can differ when the dialog opens again after
    // a failure.
    const isEncoded = messageFormOf(place) === "base64";
    const given = await askValues({
        title: `What should the new message in ${place.queue} say?`,
        text: why ?? (isEncoded ? "It is put into the queue as base64." : "It is put into the queue exactly as written here."),
        fields: [
            { name: "text", label: "Message", isLong: true },
            { name: "hidden", label: "Visible after", placeholder: "immediately, or a number of seconds" },
            { name: "lives", label: "Stays for", placeholder: "until it is taken, or a number of hours" },
        ].map((field) => ({ ...field, value: typed?.get(field.name) })),
        stay: "Don't add it",
        next: "Add the message",
    });
    if (!given) {
        return;
    }
    // An empty field becomes 0, because Number("") is 0. A decimal comma is accepted: "1,5"
    // becomes 1.5.
    const [hidden = 0, lives = 0] = ["hidden", "lives"].map((name) => Number(given.get(name)!.trim().replace(",", ".")));
    // Encoding comes before the check, since the limit applies to what is stored. Base64 turns 3
    // bytes into 4, so 49,152 bytes of text give exactly 65,536 and pass, while one more byte
    // gives 65,540 and is refused.
    const text = isEncoded ? encoded(given.get("text")!) : given.get("text")!;
    const wrong = whatIsWrong(text, hidden, lives);
    if (wrong !== undefined) {
        await addMessage(place, given, wrong);
        return;
    }
    try {
        // Hours become seconds, so 1.5 is sent as 5400. A lifetime of 0 stands for an empty field
        // and is sent as undefined, so no lifetime is requested.
        await queueRequests.add(place.account, place.queue, text, Math.round(hidden), lives > 0 ? Math.round(lives * 3600) : undefined);
    } catch (error) {
        const { message, category } = error as Failure;
        // Without a response, the outcome is unknown.
        const isUnsure = category === undefined || category === "unreachable";
        await addMessage(
            place,
            given,
            isUnsure ? `${message} The message may be in the queue anyway. Check before you add it again.` : message,
        );
        return;
    }
    tell(hidden > 0 ? `Added to ${place.queue}. It becomes visible in ${hidden} s.` : `Added to ${place.queue}.`);
    await readQueue(place);
}

/** Only removes the message that is shown, not another one. */
export async function takeFirst(place: QueuePlace): Promise<void> {
    // This is the first message of the last reading, which may be outdated by now. Its id goes
    // along with the request below, and the answer tells whether it was still the first.
    const first = messagesOf(place)?.messages[0];
    if (!first) {
        return;
    }
    // Falls back to the stored text if this message isn't Base64, which can happen when the user
    // has chosen that form for a mixed queue.
    const text = messageFormOf(place) === "base64" ? (decoded(first.text) ?? first.text) : first.text;
    const choice = await ask({
        title: `Take the first message out of ${place.queue}?`,
        text: "No program will receive it. This is the message:",
        sql: text.length > 2000 ? `${text.slice(0, 2000)}…` : text,
        stay: "Leave it there",
        choices: [{ id: "take", label: "Copy it and take it out", kind: "danger" }],
    });
    if (choice) {
        await change(async () => {
            // Copying comes before removal: if the clipboard refuses, the error skips the request
            // and the message stays in the queue.
            await navigator.clipboard.writeText(text);
            const isTaken = await queueRequests.takeFirst(place.account, place.queue, first.id);
            await readQueue(place);
            if (isTaken) {
                tell(`The message is out of ${place.queue}, and in the clipboard.`, {
                    action: {
                        label: "Put it back at the end",
                        run: () =>
                            void change(async () => {
                                // Keeps the remaining lifetime, in whole seconds: a message that
                                // expires in 90,000 ms gets 90. One that has expired in the
                                // meantime gets 1, so the number is never zero or negative.
                                // Without an expiry, the value stays falsy and no new one is made
                                // up.
                                const rest = first.expiresAt && Math.max(1, Math.round((first.expiresAt - Date.now()) / 1000));
                                // Sends the text as it was stored, not the decoded one, so an
                                // encoded message returns in the same encoding.
                                await queueRequests.add(place.account, place.queue, first.text, 0, rest);
                                await readQueue(place);
                            }),
                    },
                });
            } else {
                tell("Nothing was taken out, because another message is first now.", { failed: true });
            }
        });
    }
}

export async function clearQueue(place: QueuePlace): Promise<void> {
    // A queue that hasn't been read yet counts as 0 here. The number is only used for the wording
    // of the question.
    const count = messagesOf(place)?.count ?? 0;
    const choice = await ask({
        title: `Delete all messages of ${place.queue}?`,
        text: `About ${counted(count, "message")} will be permanently deleted, including those that programs are working on.`,
        stay: "Keep them",
        choices: [{ id: "clear", label: `Delete about ${counted(count, "message")}`, kind: "danger" }],
    });
    if (choice) {
        await change(async () => {
            await queueRequests.clear(place.account, place.queue);
            tell(`${place.queue} is empty.`);
            await readQueue(place);
        });
    }
}

export async function newQueue(account: StorageAccount): Promise<void> {
    const given = await askValues({
        title: `What should the new queue in ${account.name} be called?`,
        text: "3 to 63 lower-case letters, digits and hyphens.",
        fields: [{ name: "name", label: "Name" }],
        stay: "Don't create it",
        next: "Create the queue",
    });
    const name = given?.get("name")?.trim();
    // Stops both when the dialog was cancelled and when the name is blank. Other rules for names
    // aren't checked here.
    if (name) {
        await change(async () => {
            await queueRequests.create(account.id, name);
            readContents(account, "queues");
            openQueue(account.id, name);
        });
    }
}

export async function deleteQueue(account: StorageAccount, queue: string): Promise<void> {
    // The question is part of the work too, so if the queue can't be looked at, the user sees the
    // error and is never asked.
    await change(async () => {
        const { count } = await queueRequests.look(account.id, queue);
        const choice = await ask({
            title: `Delete the queue ${queue}?`,
            text:
                count === 0
                    ? `It is in ${account.name}, and empty.`
                    : `It is in ${account.name}. About ${counted(count, "message")} will be deleted with it and can't be restored.`,
            stay: "Keep it",
            choices: [{ id: "delete", label: `Delete ${queue}`, kind: "danger" }],
        });
        if (choice) {
            await queueRequests.remove(account.id, queue);
            // Tabs close only after the removal has succeeded. Both the account and the queue are
            // compared, since other accounts may have a queue of the same name.
            await closeTabsOf((shown) => shown.account === account.id && shown.queue === queue);
            readContents(account, "queues");
            tell(`${queue} is deleted.`);
        }
    });
}
