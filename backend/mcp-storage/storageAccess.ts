/*
 * Gives the storage tools their common way to an account and their shared inputs and texts.
 * `readStorage` and `changeStorage` first look up the account with `accountPlace`, then pass the
 * work to the gate as a function, so that the gate decides when it runs. The work's result travels
 * through the gate wrapped in an object with `answer`. For lists that arrive in parts, `takePage`
 * collects one page and `moreText` tells how to get the next.
 */
import { z } from "zod";
import { createAreaClient, type Areas } from "../areaClient.ts";
import type { StorageAccountStore } from "../azure-storage/accounts/accountStore.ts";
import { STORAGE_FOLDER_CHANNELS, type StorageFolderRequests } from "../azure-storage/folders/requests.ts";
import type { StorageHolder } from "../azure-storage/storageItems.ts";
import type { AssistantGate, AssistantPlace } from "../mcp-server/assistantGate.ts";
import type { ToolCall } from "../mcp-server/toolTable.ts";
import type { ToolTransfers } from "./toolTransfers.ts";

/** What all storage tools need. */
export interface StorageToolSurroundings {
    /**
     * Only `state` is asked for, so the tools can look accounts up but not save them.
     */
    accounts: Pick<StorageAccountStore, "state">;
    gate: AssistantGate;
    areas: Areas;
    transfers: ToolTransfers;
}

export const accountInput = { account: z.string().describe("The account's id, from list_storage_accounts") };

export const holderInput = {
    ...accountInput,
    kind: z.enum(["container", "share"]).describe("Whether it is a container of blobs or a file share"),
    name: z.string().min(1).describe("The container's or share's name"),
};

/**
 * Copies just the three fields, so that a tool's whole input can be given and its other fields,
 * such as a path, don't travel along.
 */
export const holderOf = ({ account, kind, name }: StorageHolder): StorageHolder => ({ account, kind, name });

export async function accountPlace({ accounts }: Pick<StorageToolSurroundings, "accounts">, id: string): Promise<AssistantPlace> {
    // The state is fetched for every call and not kept, so a changed `assistant` setting counts
    // from the next call on. An unknown id throws here, before the gate or the work is reached.
    const account = (await accounts.state()).accounts.find((one) => one.id === id);
    if (!account) {
        throw new Error(`There is no storage account "${id}". list_storage_accounts returns the ids.`);
    }
    return { id, name: account.name, assistant: account.assistant, facts: [`storage account ${account.account}`] };
}

/** Reads from an account. `text` describes for the record what is read. */
export const readStorage = async <Answer>(
    surroundings: StorageToolSurroundings,
    account: string,
    call: ToolCall,
    text: string,
    work: () => Promise<Answer>,
): Promise<Answer> =>
    surroundings.gate.read(await accountPlace(surroundings, account), call, { text }, async () => ({ answer: await work() }));

/**
 * Only `title`, `button` and `shown` are required. The object is spread into the gate's request,
 * so the fields set here arrive there under the same names.
 */
export interface StorageChange {
    /** A complete question. */
    title: string;
    button: string;
    destroys?: boolean;
    /** Everything that the user sees of the change. */
    shown: string;
    /** The text for the record, without contents. */
    text?: string;
    /** The account that files are copied from. */
    source?: AssistantPlace;
}

/** Changes something after the user has allowed it. */
export async function changeStorage<Answer>(
    surroundings: StorageToolSurroundings,
    account: string,
    call: ToolCall,
    change: StorageChange,
    work: () => Promise<Answer>,
): Promise<Answer> {
    const place = await accountPlace(surroundings, account);
    // The order of the spread matters: `shown` serves as the record's text unless `change` has its
    // own `text`, which then overrides it. A `text` that is present but undefined would override
    // it too, so leave the field out instead. `where` comes last and can't be replaced by
    // `change`.
    return surroundings.gate.change(
        place,
        call,
        { text: change.shown, ...change, where: `Storage account ${place.name}. This is what happens:` },
        async () => ({ answer: await work() }),
    );
}

export const foldersOf = ({ areas }: StorageToolSurroundings) => createAreaClient<StorageFolderRequests>(areas, STORAGE_FOLDER_CHANNELS);

export interface Page<Item> {
    items: Item[];
    hasMore: boolean;
}

/** Returns one page of a list that arrives in parts, and then ends the list. */
export async function takePage<Item>(
    { signal }: ToolCall,
    skip: number,
    count: number,
    list: (call: { signal: AbortSignal; send: (part: Item[]) => void }) => Promise<unknown>,
): Promise<Page<Item>> {
    // A signal of its own, so that stopping because the page is full can be told apart from a
    // caller who gives up.
    const enough = new AbortController();
    const items: Item[] = [];
    try {
        await list({
            signal: AbortSignal.any([signal, enough.signal]),
            send(part) {
                items.push(...part);
                // One item beyond the page is needed to know that there are more. With skip 100
                // and count 100, the list is stopped at 201 items or above, not at 200.
                if (items.length > skip + count) {
                    enough.abort();
                }
            },
        });
    } catch (error) {
        // Being stopped on purpose may end the list with an error, which is swallowed. Other
        // errors are passed on, and so is any error once the caller has given up, even if the page
        // was full by then.
        if (!enough.signal.aborted || signal.aborted) {
            throw error;
        }
    }
    // The list starts from the beginning each time, so the skipped items are received again and
    // cut off here. A part can also overshoot the page, which the upper bound takes care of.
    return { items: items.slice(skip, skip + count), hasMore: items.length > skip + count };
}

export const skipInput = { skip: z.number().int().min(0).default(0).describe("The number that you already have") };

/**
 * The next skip counts what was returned, not the page size: 100 items after skip 100 give 200.
 * "None." also appears when skip lies beyond the end of the list.
 */
export const moreText = ({ items, hasMore }: Page<unknown>, skip: number): string[] =>
    hasMore ? [`There are more: ask again with skip ${skip + items.length}.`] : items.length === 0 ? ["None."] : [];

/** Says how long a text is if only its beginning is returned. */
export const startOf = (text: string, most: number): string =>
    text.length > most ? `${text.slice(0, most)}… (${text.length} characters)` : text;
