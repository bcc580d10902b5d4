/**
 * Does the work for each item, several at once. After a failure no new work starts, and the error is thrown when the running work has
 * ended.
 */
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

/** Does the work for all items, several at once, and returns the results in the order of the items. */
export async function* inOrder<Item, Result>(
    items: readonly Item[],
    work: (item: Item) => Promise<Result>,
    atOnce = 32,
): AsyncGenerator<Result[]> {
    for (let at = 0; at < items.length; at += atOnce) {
        yield await Promise.all(items.slice(at, at + atOnce).map(work));
    }
}
