/**
 * Converts a text from the file into a value with the spelling of `ImportRows`. If that isn't possible, returns an object with the reason.
 */
export type ValueReader = (text: string) => string | Misfit;

export interface Misfit {
    why: string;
}

export const misfit = (why: string): Misfit => ({ why });
