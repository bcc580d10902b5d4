/** How long the work takes (ms). The fastest of several runs counts, since other tests use the machine too. */
export function quickest(work: () => unknown): number {
    const times = Array.from({ length: 5 }, () => {
        const start = performance.now();
        work();
        return performance.now() - start;
    });
    return Math.min(...times);
}
