/** Before something is followed again whose process has ended (ms). By then that process has been started again. */
const pause = 5000;

/**
 * Makes what begins to follow something in the back end, when it is first called. `take` gets each state, and whether it is the first
 * one since the following began, or began again.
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
