/**
 * Answers may come in another order than the questions. What this makes is called with the key of each question, and answers a function
 * that tells whether that question is still the latest of its key.
 */
export function createLatest(): (key: string) => () => boolean {
    const latest = new Map<string, object>();
    return (key) => {
        const own = {};
        latest.set(key, own);
        return () => latest.get(key) === own;
    };
}
