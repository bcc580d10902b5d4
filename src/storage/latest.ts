/**
 * Responses may arrive in a different order than their requests. The returned function is called with each request's key, and returns a
 * function that reports whether the request is still the latest for this key.
 */
export function createLatest(): (key: string) => () => boolean {
    const latest = new Map<string, object>();
    return (key) => {
        const own = {};
        latest.set(key, own);
        return () => latest.get(key) === own;
    };
}
