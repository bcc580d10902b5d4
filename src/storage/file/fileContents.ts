// The latest known contents of each file.
import { useEffect } from "react";
import { create } from "zustand";
import type { ContentName, FileContent } from "../../../backend/azure-storage/history/historyPort.ts";
import { AP_HISTORY_CHANNELS, type HistoryRequests } from "../../../backend/azure-storage/history/requests.ts";
import type { StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import { backend } from "../../backend/index.ts";
import { createLatest } from "../latest.ts";

export const historyRequests = backend.client<HistoryRequests>(AP_HISTORY_CHANNELS);

interface Reading {
    /** Latest first. They stay if a later request fails. */
    contents?: FileContent[];
    failure?: string;
}

const useReadings = create<{ readings: ReadonlyMap<string, Reading> }>(() => ({ readings: new Map() }));

const keyOf = ({ account, kind, name }: StorageHolder, path: string): string => JSON.stringify([account, kind, name, path]);
const unread: Reading = {};
const asked = createLatest();

export const useFileContents = (holder: StorageHolder, path: string): Reading =>
    useReadings(({ readings }) => readings.get(keyOf(holder, path)) ?? unread);

/** Identifies one of a file's contents. */
export const contentKey = ({ version = "", snapshot = "" }: ContentName): string => `${version} ${snapshot}`;

/** A deleted content without a version of its own is the file itself. It comes first, like the current content. */
const order = (one: FileContent, other: FileContent): number =>
    Number(other.isCurrent) - Number(one.isCurrent) || other.written - one.written || contentKey(other).localeCompare(contentKey(one));

export async function readFile(holder: StorageHolder, path: string): Promise<void> {
    const key = keyOf(holder, path);
    const put = (reading: Reading): void => useReadings.setState(({ readings }) => ({ readings: new Map(readings).set(key, reading) }));
    const isLatest = asked(key);
    let reading: Reading;
    try {
        const contents: FileContent[] = [];
        await historyRequests.list(holder, path).onPart((part) => contents.push(...part));
        reading = { contents: contents.toSorted(order) };
    } catch (error) {
        reading = { contents: useReadings.getState().readings.get(key)?.contents, failure: (error as Error).message };
    }
    if (isLatest()) {
        put(reading);
    }
}

/** Reads the file each time its tab becomes active. */
export function useFileRead({ account, kind, name }: StorageHolder, path: string): void {
    useEffect(() => void readFile({ account, kind, name }, path), [account, kind, name, path]);
}
