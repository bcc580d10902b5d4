/** The period over which the speed is measured, and its steps. In milliseconds. */
const span = 5000;
const step = 250;

/** Measures the recent speed per second. */
export function createSpeed(): { add: (amount: number) => void; now: () => number; silence: () => number } {
    let began = Date.now();
    let last = began;
    let steps: { at: number; amount: number }[] = [];
    return {
        add(amount) {
            last = Date.now();
            const at = Math.floor(last / step) * step;
            if (steps.at(-1)?.at === at) {
                steps.at(-1)!.amount += amount;
            } else {
                if (steps.length === 0) {
                    began = Date.now();
                }
                steps.push({ at, amount });
            }
        },
        /** Returns the time since anything arrived, in milliseconds. */
        silence: () => Date.now() - last,
        now() {
            const now = Date.now();
            steps = steps.filter(({ at }) => at > now - span);
            const time = Math.max(step, Math.min(span, now - began));
            return (1000 * steps.reduce((sum, { amount }) => sum + amount, 0)) / time;
        },
    };
}
