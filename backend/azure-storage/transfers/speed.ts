/** How long is looked back (ms), and in how many steps. */
const span = 5000;
const step = 250;

/** Tells how much comes in a second, as it was lately. */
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
        /** How long nothing has come (ms). */
        silence: () => Date.now() - last,
        now() {
            const now = Date.now();
            steps = steps.filter(({ at }) => at > now - span);
            const time = Math.max(step, Math.min(span, now - began));
            return (1000 * steps.reduce((sum, { amount }) => sum + amount, 0)) / time;
        },
    };
}
