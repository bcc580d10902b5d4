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

/** Names of one kind, as far as they have come. */
export interface ContentList {
    pages: readonly (readonly string[])[];
    isWhole: boolean;
    failure?: Failure;
}

export type AccountContents = Partial<Record<StorageContent, ContentList>>;

/** What the accounts hold, by their ids, as far as somebody has asked. */
export const useAccountContents = create<{ known: ReadonlyMap<string, AccountContents> }>(() => ({ known: new Map() }));

/** What has a list. An address of a single thing gives none. */
export const listsOf = (account: StorageAccount): StorageContent[] => (account.only ? [] : contentsOf(account));

const readings = new Map<string, { cancel(): void }>();
const keyOf = (account: string, content: StorageContent): string => `${account} ${content}`;

function setList(account: string, content: StorageContent, list: ContentList | undefined): void {
    useAccountContents.setState(({ known }) => ({ known: new Map(known).set(account, { ...known.get(account), [content]: list }) }));
}

/** Reads the names of one kind; those that are known stay in sight until the new list is whole. */
async function readList(account: string, content: StorageContent): Promise<void> {
    const key = keyOf(account, content);
    readings.get(key)?.cancel();
    const before = useAccountContents.getState().known.get(account)?.[content];
    const pages: (readonly string[])[] = [];
    const tellPages = (): void => setList(account, content, { pages: before?.isWhole ? before.pages : [...pages], isWhole: false });
    const reading = storageContentRequests.list(account, content).onPart((names) => {
        if (readings.get(key) === reading) {
            pages.push(names);
            // The tree takes its time to draw a long list anew.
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

/** Asks the account what it holds, or for one kind of it only, such as after a container was made. */
export function readContents(account: StorageAccount, only?: StorageContent): void {
    for (const content of only ? [only] : listsOf(account)) {
        void readList(account.id, content);
    }
}

/** Asks for what isn't known yet. */
export function openContents(account: StorageAccount): void {
    const known = useAccountContents.getState().known.get(account.id) ?? {};
    for (const content of listsOf(account).filter((one) => !known[one] || known[one].failure)) {
        void readList(account.id, content);
    }
}

/** Ends what is still being read, and forgets such lists. */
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
