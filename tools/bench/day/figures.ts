import { readdirSync, readFileSync } from "node:fs";
import type { CDPSession } from "playwright-core";

/** What the window and the back end hold. */
export interface Figures {
    heap: number;
    nodes: number;
    listeners: number;
    /** Pages in frames of their own are among them. */
    documents: number;
    processes: number;
    /** Sockets and pipes are among them. */
    openFiles: number;
    backEnd: number;
}

export const units: Record<keyof Figures, [name: string, unit: string]> = {
    heap: ["the window's heap", "MB"],
    nodes: ["its DOM nodes", ""],
    listeners: ["its listeners", ""],
    documents: ["its documents", ""],
    processes: ["processes of the back end", ""],
    openFiles: ["their open files", ""],
    backEnd: ["their memory", "MB"],
};

const linux = (path: string): string => readFileSync(`/proc/${path}`, "utf8");

function withChildren(pid: number): number[] {
    const children = readdirSync(`/proc/${pid}/task`).flatMap((task) => linux(`${pid}/task/${task}/children`).trim().split(" "));
    return [pid, ...children.filter((child) => child !== "").flatMap((child) => withChildren(Number(child)))];
}

/** In MB, without what it shares with others. */
const sizeOf = (pid: number): number =>
    [...linux(`${pid}/smaps_rollup`).matchAll(/^Private_\w+: +(\d+)/gm)].reduce((sum, [, size]) => sum + Number(size) / 1024, 0);

const metricsOf = async (devTools: CDPSession): Promise<ReadonlyMap<string, number>> =>
    new Map((await devTools.send("Performance.getMetrics")).metrics.map(({ name, value }) => [name, value]));

/** How long the window's main thread has worked since it opened, in seconds of the processor. */
export const workOf = async (devTools: CDPSession): Promise<number> => (await metricsOf(devTools)).get("TaskDuration")!;

/** `pid` is the back end's. Only Linux tells of processes in this way. */
export async function figuresOf(devTools: CDPSession, pid: number): Promise<Figures> {
    // What the first one has freed may hold more.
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
