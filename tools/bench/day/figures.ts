import { readdirSync, readFileSync } from "node:fs";
import type { CDPSession } from "playwright-core";

/** The memory and resources that the window and the back end use. */
export interface Figures {
    heap: number;
    nodes: number;
    listeners: number;
    /** Includes pages in frames. */
    documents: number;
    processes: number;
    /** Includes sockets and pipes. */
    openFiles: number;
    backEnd: number;
}

export const units: Record<keyof Figures, [name: string, unit: string]> = {
    heap: ["the window's heap", "MB"],
    nodes: ["the window's DOM nodes", ""],
    listeners: ["the window's listeners", ""],
    documents: ["the window's documents", ""],
    processes: ["the back end's processes", ""],
    openFiles: ["the back end's open files", ""],
    backEnd: ["the back end's memory", "MB"],
};

const linux = (path: string): string => readFileSync(`/proc/${path}`, "utf8");

function withChildren(pid: number): number[] {
    const children = readdirSync(`/proc/${pid}/task`).flatMap((task) => linux(`${pid}/task/${task}/children`).trim().split(" "));
    return [pid, ...children.filter((child) => child !== "").flatMap((child) => withChildren(Number(child)))];
}

/** The private memory of a process, in MB. */
const sizeOf = (pid: number): number =>
    [...linux(`${pid}/smaps_rollup`).matchAll(/^Private_\w+: +(\d+)/gm)].reduce((sum, [, size]) => sum + Number(size) / 1024, 0);

const metricsOf = async (devTools: CDPSession): Promise<ReadonlyMap<string, number>> =>
    new Map((await devTools.send("Performance.getMetrics")).metrics.map(({ name, value }) => [name, value]));

/** CPU time of the window's main thread since the window opened, in seconds. */
export const workOf = async (devTools: CDPSession): Promise<number> => (await metricsOf(devTools)).get("TaskDuration")!;

/** `pid` is the back end's. Works only on Linux. */
export async function figuresOf(devTools: CDPSession, pid: number): Promise<Figures> {
    // The first collection can make more objects collectable.
    await devTools.send("HeapProfiler.collectGarbage");
    await devTools.send("HeapProfiler.collectGarbage");
    const metrics = await metricsOf(devTools);
    const processes = withChildren(pid);
    return {
        heap: metrics.get("JSHeapUsedSize")! / (1 << 20),
        nodes: metrics.get("Nodes")!,
        listeners: metrics.get("JSEventListeners")!,
        documents: metrics.get("Documents")!,
        processes: processes.length,
        openFiles: processes.reduce((sum, process) => sum + readdirSync(`/proc/${process}/fd`).length, 0),
        backEnd: processes.reduce((sum, process) => sum + sizeOf(process), 0),
    };
}
