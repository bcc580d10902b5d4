// Local storage for texts that the back end can no longer save. Large texts go into a database, which takes some time. Small ones are safe
// at once, even while the page is closing.

const smallTexts = "pelquin-rescued-texts";
/** In UTF-16 units, for all texts together. Local storage has room for about 5 million. */
const mostInSmall = 1_000_000;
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

/** Resolves when the texts are safe. They replace the texts from earlier calls. */
export async function keepRescuedTexts(texts: [id: string, text: string][]): Promise<void> {
    if (texts.reduce((sum, [, text]) => sum + text.length, 0) <= mostInSmall) {
        localStorage.setItem(smallTexts, JSON.stringify(texts));
        return;
    }
    await change((store) => {
        store.clear();
        texts.forEach(([id, text]) => store.put(text, id));
    });
    localStorage.removeItem(smallTexts);
}

/** Returns the stored texts. They stay until they are dropped. */
export async function rescuedTexts(): Promise<[id: string, text: string][]> {
    const found = new Map<string, string>();
    await change((store) => {
        const walk = store.openCursor();
        walk.addEventListener("success", () => {
            const cursor = walk.result;
            if (cursor) {
                found.set(String(cursor.key), cursor.value as string);
                cursor.continue();
            }
        });
    });
    // Local storage has the newer texts.
    (JSON.parse(localStorage.getItem(smallTexts) ?? "[]") as [string, string][]).forEach(([id, text]) => found.set(id, text));
    return [...found];
}

export async function dropRescuedTexts(): Promise<void> {
    localStorage.removeItem(smallTexts);
    await change((store) => store.clear());
}
