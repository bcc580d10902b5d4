import type { ItemRun } from "./transferItemSeams.ts";

/** Tells a part's bytes as they come. What fails comes again as a whole. */
export async function tellPart<Result>(
    { progress }: Pick<ItemRun<never>, "progress">,
    length: number,
    part: (onProgress: (arrived: number) => void) => Promise<Result>,
): Promise<Result> {
    let told = 0;
    const tell = (arrived: number): void => {
        progress(arrived - told);
        told = arrived;
    };
    try {
        const result = await part(tell);
        tell(length);
        return result;
    } catch (error) {
        tell(0);
        throw error;
    }
}
