/** How long an answer may take (ms) until the user hears of the silence. One that took long before is given more time, up to the second. */
const [patience, mostPatience] = [1500, 4000];

/** `took` is how long the same question took the last time (ms). */
export const patienceAfter = (took = 0): number => Math.min(mostPatience, Math.max(patience, 2 * took));
