import { createTextFiles } from "../desktop/safeFiles.ts";
import { createTurns } from "../desktop/turns.ts";

export interface SavedItems<Item> {
    /** Returns the items in the order in which they were created. */
    list(): Promise<Item[]>;
    /** Adds an item, or replaces the one with the same id. */
    save(item: Item): Promise<void>;
    remove(id: string): Promise<void>;
}

/** Stores a small list of the user's items in one file. `name` describes them in error messages. */
export function createSavedItems<Item extends { id: string }>(path: string, name: string): SavedItems<Item> {
    const files = createTextFiles();
    const turns = createTurns();

    async function list(): Promise<Item[]> {
        const json = await files.read(path);
        try {
            return json === undefined ? [] : (JSON.parse(json) as Item[]);
        } catch {
            throw new Error(`The ${name} in ${path} can't be read. Repair or remove that file.`);
        }
    }

    /** Changes run one after the other, so that none is lost. */
    const change = (change: (items: Item[]) => Item[]): Promise<void> =>
        turns.take("", async () => files.write(path, JSON.stringify(change(await list()), undefined, 4)));

    return {
        list,
        save: (item) =>
            change((items) => {
                const at = items.findIndex(({ id }) => id === item.id);
                return at < 0 ? [...items, item] : items.with(at, item);
            }),
        remove: (removed) => change((items) => items.filter(({ id }) => id !== removed)),
    };
}
