import type { Handlers } from "../../../desktop/requests.ts";
import { providerOf } from "../providerOf.ts";
import type { StorageTools } from "../storageAreas.ts";
import { nameOf, type StorageItem } from "../storageItems.ts";
import type { StorageSearch, StorageSearchRequests } from "./requests.ts";

/** A search between two pages. */
interface Standing {
    walk: AsyncGenerator<StorageItem[]>;
    /** A page that was being read when the search was stopped. */
    next?: Promise<IteratorResult<StorageItem[], void>>;
    looked: number;
}

/** The number of stopped searches that can be continued. */
const mostKept = 5;

// Some systems write an accent as a separate character.
const plain = (text: string): string => text.normalize().toLowerCase();

/**
 * Resolves when the work ends or is aborted, whichever comes first. `Promise.race` with one long-lived abort promise would keep every page
 * in memory until the end.
 */
const untilAborted = (work: Promise<unknown>, signal: AbortSignal): Promise<void> =>
    new Promise((resolve) => {
        const end = (): void => {
            signal.removeEventListener("abort", end);
            resolve();
        };
        signal.addEventListener("abort", end);
        work.then(end, end);
    });

/** Searches with the same fingerprint have the same results. */
export const searchFingerprint = ({ holder: { account, kind, name }, folder, part }: StorageSearch): string =>
    JSON.stringify([account, kind, name, folder, plain(part)]);

export function createSearchHandlers(tools: Pick<StorageTools, "clients">): Handlers<StorageSearchRequests> {
    /** By fingerprint. The search that was stopped last is at the end. */
    const stopped = new Map<string, Standing>();

    async function begin({ holder, folder }: StorageSearch): Promise<Standing> {
        const provider = await providerOf(tools, holder);
        // The walk may outlive the request that started it, so it has its own signal.
        return { walk: provider.walk(holder.name, folder, new AbortController().signal), looked: 0 };
    }

    function keep(key: string, standing: Standing): void {
        // The page may fail while nobody waits for it. The error is reported when the search continues.
        standing.next?.catch(() => {});
        stopped.set(key, standing);
        if (stopped.size > mostKept) {
            stopped.delete(stopped.keys().next().value!);
        }
    }

    return {
        search: {
            async lasting({ signal, send }, search, from) {
                const key = searchFingerprint(search);
                const wanted = plain(search.part);
                const before = stopped.get(key);
                stopped.delete(key);
                const standing = from > 0 && before?.looked === from ? before : await begin(search);
                await send({ found: [], looked: standing.looked });
                while (!signal.aborted) {
                    standing.next ??= standing.walk.next();
                    await untilAborted(standing.next, signal);
                    if (!signal.aborted) {
                        const { value, done } = await standing.next;
                        if (done) {
                            return;
                        }
                        standing.next = undefined;
                        const found = value.filter(({ path }) => plain(nameOf(path)).includes(wanted));
                        standing.looked += value.length;
                        await send({ found, looked: standing.looked });
                    }
                }
                keep(key, standing);
                throw signal.reason;
            },
        },
    };
}
