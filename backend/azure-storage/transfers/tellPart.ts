import type { ItemRun } from "./transferItemSeams.ts";

/** Reports the bytes of a part as they arrive. If the part fails, they are subtracted, since it is sent again in full. */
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
