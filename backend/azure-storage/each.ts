/** Does a work for each, several at once. After the first failure none is begun any more; it is thrown when those under way have ended. */
export async function each<Item>(items: readonly Item[], work: (item: Item) => Promise<void>, atOnce = 8): Promise<void> {
    let next = 0;
    let failure: { error: unknown } | undefined;
    const worker = async (): Promise<void> => {
        while (next < items.length && !failure) {
            try {
                await work(items[next++]!);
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
