const nextFrame = (): Promise<number> => new Promise((resolve) => requestAnimationFrame(resolve));

/** Counts frames until the returned function is called, which reports frames per second and the longest frame (ms). */
export function countFrames(): () => { rate: number; longest: number } {
    const times: number[] = [];
    let frame = 0;
    const count = (time: number): void => {
        times.push(time);
        frame = requestAnimationFrame(count);
    };
    frame = requestAnimationFrame(count);
    return () => {
        cancelAnimationFrame(frame);
        const steps = times.slice(1).map((time, at) => time - times[at]!);
        return { rate: (steps.length * 1000) / (times.at(-1)! - times[0]!), longest: Math.max(...steps) };
    };
}

/** Whether every visible row shows its first column, which contains its number. */
const isFilled = (): boolean =>
    [...document.querySelectorAll(".grid-line:not([hidden])")].every((line) => {
        const number = line.querySelector(".grid-number")!.textContent;
        return Number(number) > 1000 && number === line.querySelector(".grid-cell")!.textContent;
    });

/** The time from a jump to a fraction of the total height until all cells are filled (ms). */
export async function jump(share: number): Promise<number> {
    const scroller = document.querySelector(".grid-scroller")!;
    const start = performance.now();
    scroller.scrollTop = scroller.scrollHeight * share;
    do {
        await nextFrame();
    } while (!isFilled());
    return performance.now() - start;
}
