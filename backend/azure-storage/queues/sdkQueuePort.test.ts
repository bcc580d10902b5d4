/*
 * Runs the queue port against the storage emulator to check that a lost answer doesn't duplicate a
 * message and that texts survive unchanged. Both tests share one account, so each creates a queue
 * with its own name and removes it at the end.
 */
import { expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageFaults } from "../../../tools/storageFaults.ts";
import { createSdkQueuePort } from "./sdkQueuePort.ts";

const clients = emulatorClients((await databaseServer("storage"))!);
const queues = createSdkQueuePort(() => clients.queue("shopfiles"));
const { signal } = new AbortController();

test("a message isn't added twice if the answer is lost", async () => {
    const emulator = (await databaseServer("storage"))!;
    // The faults are simulated for the blob service, so the queue service takes its place here.
    const faults = await startStorageFaults({ ...emulator, blob: emulator.queue }, 1);
    // This has to be set before the faulty client sends its first request.
    Object.assign(faults, { kinds: ["lost"], share: 1 });
    // The faults stand in front of what they take for the blob service, so their blob address is
    // the one that leads to the queues.
    const faulty = createSdkQueuePort(() => emulatorClients({ ...faults, queue: faults.blob }).queue("shopfiles"));
    // The queue is created, read and removed through the direct client, so that only the add meets
    // the faults.
    await queues.create("port-lost");
    await expect(faulty.add("port-lost", "once", 0, undefined)).rejects.toThrow();
    // The list must have exactly one entry: none would mean that the message never arrived, and
    // two that it was sent again.
    expect(await queues.peek("port-lost", signal)).toMatchObject([{ text: "once" }]);
    await queues.remove("port-lost");
    await faults.end();
});

/**
 * Each text could be damaged in its own way: line ends by XML parsing, references by being decoded
 * twice, the empty one by a tag without content, and the last by a replacement pattern.
 */
const texts = [
    "one\r\ntwo\n\tthree\r",
    "  blanks at both ends  ",
    '<order id="1">&amp; &#13; &#xD; </order>',
    "Ünïcödé 😀 漢字 \uE00A",
    "",
    Buffer.from([0, 255, 1]).toString("base64"),
    "$& $1 $$",
];

test("a message is read back as it was written, by any client", async () => {
    await queues.create("port-texts");
    for (const text of texts) {
        await queues.add("port-texts", text, 0, undefined);
    }
    // The port refuses this text before sending it, so the queue still holds just the seven texts.
    await expect(queues.add("port-texts", "one\u0001two", 0, undefined)).rejects.toThrow("control characters");
    const peeked = await queues.peek("port-texts", signal);
    expect(peeked.map(({ text }) => text)).toEqual(texts);
    expect(peeked[0]).toMatchObject({ taken: 0 });
    expect(peeked[0]!.expiresAt).toBeUndefined();

    const first = (await queues.take("port-texts", 60))!;
    expect(first.text).toBe(texts[0]);
    expect(await queues.peek("port-texts", signal)).toHaveLength(texts.length - 1);
    await queues.giveBack("port-texts", first);
    // Searched by its id, since a message that was given back may no longer be the first.
    const back = (await queues.peek("port-texts", signal)).find(({ id }) => id === first.id);
    expect(back).toMatchObject({ text: texts[0], taken: 1 });

    const next = (await queues.take("port-texts", 60))!;
    await queues.delete("port-texts", next);
    // One of the seven messages was deleted and the first is visible again, so six remain.
    expect(await queues.count("port-texts", signal)).toBe(texts.length - 1);
    await queues.clear("port-texts");
    expect(await queues.take("port-texts", 60)).toBeUndefined();
    await queues.remove("port-texts");
});
