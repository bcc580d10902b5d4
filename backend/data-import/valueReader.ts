/** Makes a file's text a value in the spelling of `ImportRows`, or says why it is none: then the answer is an object. */
export type ValueReader = (text: string) => string | Misfit;

export interface Misfit {
    why: string;
}

export const misfit = (why: string): Misfit => ({ why });
