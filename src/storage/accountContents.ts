import { create } from "zustand";
import {
    STORAGE_CONTENT_CHANNELS,
    type StorageContent,
    type StorageContentRequests,
} from "../../backend/azure-storage/accounts/requests.ts";
import { contentsOf, type StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import type { Failure } from "../../desktop/requests.ts";
import { backend } from "../backend/index.ts";

export const storageContentRequests = backend.client<StorageContentRequests>(STORAGE_CONTENT_CHANNELS);

/** The names of one kind that have arrived so far. */
export interface ContentList {
    pages: readonly (readonly string[])[];
    isWhole: boolean;
    failure?: Failure;
}

export type AccountContents = Partial<Record<StorageContent, ContentList>>;

/** The contents of the accounts, by account id, if they have been requested. */
export const useAccountContents = create<{ known: ReadonlyMap<string, AccountContents> }>(() => ({ known: new Map() }));

/** The kinds of content that can be listed. The address of a single item can't list any. */
export const listsOf = (account: StorageAccount): StorageContent[] => (account.only ? [] : contentsOf(account));

const readings = new Map<string, { cancel(): void }>();
const keyOf = (account: string, content: StorageContent): string => `${account} ${content}`;

function setList(account: string, content: StorageContent, list: ContentList | undefined): void {
    useAccountContents.setState(({ known }) => ({ known: new Map(known).set(account, { ...known.get(account), [content]: list }) }));
}

/** Reads the names of one kind. The previous ones stay visible until the new list is complete. */
async function readList(account: string, content: StorageContent): Promise<void> {
    const key = keyOf(account, content);
    readings.get(key)?.cancel();
    const before = useAccountContents.getState().known.get(account)?.[content];
    const pages: (readonly string[])[] = [];
    const tellPages = (): void => setList(account, content, { pages: before?.isWhole ? before.pages : [...pages], isWhole: false });
    const reading = storageContentRequests.list(account, content).onPart((names) => {
        if (readings.get(key) === reading) {
            pages.push(names);
            // Redrawing a long list in the tree takes time, so it isn't done for every page.
            if (pages.length < 10 || pages.length % 10 === 0) {
                tellPages();
            }
        }
    });
    readings.set(key, reading);
    tellPages();
    const failure = await reading.then(
        () => undefined,
        (error: Failure) => error,
    );
    if (readings.get(key) === reading) {
        readings.delete(key);
        setList(account, content, { pages, isWhole: true, failure });
    }
}

/** Reads the contents of an account, or only one kind of them, for example after creating a container. */
export function readContents(account: StorageAccount, only?: StorageContent): void {
    for (const content of only ? [only] : listsOf(account)) {
        void readList(account.id, content);
    }
}

/** Reads the contents that aren't known yet. */
export function openContents(account: StorageAccount): void {
    const known = useAccountContents.getState().known.get(account.id) ?? {};
    for (const content of listsOf(account).filter((one) => !known[one] || known[one].failure)) {
        void readList(account.id, content);
    }
}

/** Cancels reading, and forgets the incomplete lists. */
export function stopReading(account: string): void {
    for (const content of Object.keys(useAccountContents.getState().known.get(account) ?? {}) as StorageContent[]) {
        const key = keyOf(account, content);
        if (readings.has(key)) {
            readings.get(key)!.cancel();
            readings.delete(key);
            setList(account, content, undefined);
        }
    }
}
