/** Does a work for each, several at once. After the first failure none is begun any more; it is thrown when those under way have ended. */
export async function each<Item>(items: Iterable<Item>, work: (item: Item) => Promise<void>, atOnce = 8): Promise<void> {
    const rest = items[Symbol.iterator]();
    let failure: { error: unknown } | undefined;
    const worker = async (): Promise<void> => {
        for (let next = rest.next(); !next.done && !failure; next = rest.next()) {
            try {
                await work(next.value);
            } catch (error) {
                failure ??= { error };
            }
        }
    };
    await Promise.all(Array.from({ length: atOnce }, worker));
    if (failure) {
        throw failure.error;
    }
}
