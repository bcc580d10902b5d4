/** How long to wait (ms) before following something again whose process has ended. By then, the process has been restarted. */
const pause = 5000;

/**
 * Returns a function that starts following something in the back end when it is first called. `take` gets each state, and whether it is the
 * first one since following started or restarted.
 */
export function createFollower<State>(
    watch: () => { onPart(listener: (state: State) => void): Promise<unknown> },
    take: (state: State, isFirst: boolean) => void,
): () => void {
    let isFollowed = false;
    function follow(): void {
        if (isFollowed) {
            return;
        }
        isFollowed = true;
        let isFirst = true;
        watch()
            .onPart((state) => {
                take(state, isFirst);
                isFirst = false;
            })
            .catch(() => {
                isFollowed = false;
                setTimeout(follow, pause);
            });
    }
    return follow;
}
