/**
 * How long to wait for an answer (ms) before telling the user about the delay. A query that was slow before gets more time, up to the
 * second value. Pages that ask every half second report a silent server within two seconds.
 */
const [patience, mostPatience] = [1400, 4000];

/** `took` is how long the same query took the last time (ms). */
export const patienceAfter = (took = 0): number => Math.min(mostPatience, Math.max(patience, 2 * took));
