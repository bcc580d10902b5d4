// The latest known messages of each queue, and their encoding.
import { useEffect } from "react";
import { create } from "zustand";
import { S5_CHANNELS, type QueueRequests, type QueueState } from "../../../backend/azure-storage/queues/requests.ts";
import { backend } from "../../backend/index.ts";
import { createLatest } from "../latest.ts";

export const queueRequests = backend.client<QueueRequests>(S5_CHANNELS);

export interface QueuePlace {
    account: string;
    queue: string;
}

interface Reading {
    state?: QueueState;
    /** When the messages were read, in milliseconds since 1970. */
    at?: number;
    failure?: string;
}

/**
 * Replaced by a new map on each change, never altered in place, because zustand tells its
 * subscribers about a change by comparing references.
 */
const useReadings = create<{ readings: ReadonlyMap<string, Reading> }>(() => ({ readings: new Map() }));
const keyOf = ({ account, queue }: QueuePlace): string => `${account} ${queue}`;
/**
 * One shared object for all queues without a reading. A new one per call would look like a changed
 * state to zustand at every comparison.
 */
const unread: Reading = {};
const asked = createLatest();

export const useQueueMessages = (place: QueuePlace): Reading => useReadings(({ readings }) => readings.get(keyOf(place)) ?? unread);

export const messagesOf = (place: QueuePlace): QueueState | undefined => useReadings.getState().readings.get(keyOf(place))?.state;

export async function readQueue(place: QueuePlace): Promise<void> {
    const key = keyOf(place);
    // Taken before the request and checked after it, so that a slow answer to an earlier read
    // doesn't replace that of a later one.
    const isLatest = asked(key);
    let reading: Reading;
    try {
        reading = { state: await queueRequests.look(place.account, place.queue), at: Date.now() };
    } catch (error) {
        // Keeps the earlier messages and their time next to the failure. A later success builds a
        // new object, which drops the failure.
        reading = { ...useReadings.getState().readings.get(key), failure: (error as Error).message };
    }
    if (isLatest()) {
        useReadings.setState(({ readings }) => ({ readings: new Map(readings).set(key, reading) }));
    }
}

/** Reads the queue each time its tab becomes active. */
export function useQueueRead({ account, queue }: QueuePlace): void {
    // Depends on the two strings rather than on the place object, so a new object with the same
    // values doesn't cause another read.
    useEffect(() => void readQueue({ account, queue }), [account, queue]);
}

/** Many programs encode their messages as Base64. */
export type MessageForm = "text" | "base64";

const storageKey = "pelquin-queue-forms";

const useMessageForms = create<{ forms: Readonly<Record<string, MessageForm>> }>(() => {
    try {
        return { forms: JSON.parse(localStorage.getItem(storageKey) ?? "{}") as Record<string, MessageForm> };
    } catch {
        return { forms: {} };
    }
});

export function chooseForm(place: QueuePlace, form: MessageForm): void {
    const forms = { ...useMessageForms.getState().forms, [keyOf(place)]: form };
    useMessageForms.setState({ forms });
    localStorage.setItem(storageKey, JSON.stringify(forms));
}

/** Decodes Base64 text. Undefined if the text isn't Base64. */
export function decoded(text: string): string | undefined {
    // The pattern needs at least one letter, so an empty message isn't taken for Base64.
    if (text.length % 4 !== 0 || !/^[A-Za-z\d+/]+={0,2}$/.test(text)) {
        return undefined;
    }
    try {
        const bytes = Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));
        // Ordinary words can pass the check above: "test" decodes to the bytes B5 EB 2D. These
        // aren't valid UTF-8, so `fatal` makes the decoder throw and the word counts as plain
        // text. With `ignoreBOM`, a byte order mark stays in the result instead of being dropped.
        return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    } catch {
        return undefined;
    }
}

/**
 * `btoa` only takes characters up to 255, so the text is turned into UTF-8 bytes first, with one
 * character for each: "é" becomes C3 A9, and then "w6k=".
 */
export const encoded = (text: string): string =>
    btoa(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(""));

/** The user's choice, or else the encoding that all current messages seem to have. */
export function messageFormOf(place: QueuePlace): MessageForm {
    const messages = messagesOf(place)?.messages ?? [];
    // `every` is true for an empty list, so without the length check an empty queue would count as
    // Base64.
    const isBase64 = messages.length > 0 && messages.every(({ text }) => decoded(text) !== undefined);
    return useMessageForms.getState().forms[keyOf(place)] ?? (isBase64 ? "base64" : "text");
}

export function useMessageForm(place: QueuePlace): MessageForm {
    // The results of these two hooks aren't used. They make the component render again when the
    // choice or the messages change, which `messageFormOf` alone wouldn't do, as it only takes a
    // snapshot.
    useMessageForms(({ forms }) => forms[keyOf(place)]);
    useQueueMessages(place);
    return messageFormOf(place);
}
