// The window's own storage takes over what the back end could no longer save. It holds texts of any size.

const databaseName = "pelquin";
const storeName = "rescued-texts";

function openDatabase(): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
        const opening = indexedDB.open(databaseName, 1);
        opening.addEventListener("upgradeneeded", () => opening.result.createObjectStore(storeName));
        opening.addEventListener("success", () => resolve(opening.result));
        opening.addEventListener("error", () => reject(opening.error!));
    });
}

async function change(work: (store: IDBObjectStore) => void): Promise<void> {
    const database = await openDatabase();
    try {
        await new Promise<void>((resolve, reject) => {
            const transaction = database.transaction(storeName, "readwrite", { durability: "strict" });
            work(transaction.objectStore(storeName));
            transaction.addEventListener("complete", () => resolve());
            transaction.addEventListener("abort", () => reject(transaction.error ?? new Error("the browser gave up")));
        });
    } finally {
        database.close();
    }
}

/** Settles when the texts are safe. */
export const keepRescuedTexts = (texts: [id: string, text: string][]): Promise<void> =>
    change((store) => texts.forEach(([id, text]) => store.put(text, id)));

/** Gives the texts that are kept. They stay until they are dropped. */
export async function rescuedTexts(): Promise<[id: string, text: string][]> {
    const found: [string, string][] = [];
    await change((store) => {
        const walk = store.openCursor();
        walk.addEventListener("success", () => {
            const cursor = walk.result;
            if (cursor) {
                found.push([String(cursor.key), cursor.value as string]);
                cursor.continue();
            }
        });
    });
    return found;
}

export const dropRescuedTexts = (): Promise<void> => change((store) => store.clear());
