import { waitsForReplica } from "./sessionTypes.ts";

const waitWords: [RegExp, string][] = [
    [/^LCK_/, "a lock of another session"],
    [/^ASYNC_NETWORK_IO/, "its client, which is reading the rows too slowly"],
    [/^PAGEIOLATCH_|^IO_COMPLETION/, "the disk"],
    [/^PAGELATCH_/, "a page in memory"],
    [/^WRITELOG/, "the log"],
    [/^CX/, "the other threads of its plan"],
    [/^SOS_SCHEDULER_YIELD/, "the processor"],
    [/^THREADPOOL/, "a free thread"],
    [/^RESOURCE_SEMAPHORE/, "memory"],
    [/^HADR_SYNC_COMMIT/, waitsForReplica],
    [/^WAITFOR/, "the delay set in its script"],
];

/** What a request in SQL Server is waiting for, in words, followed by the server's name for it. */
export const waitOf = (type: string): string => {
    const words = waitWords.find(([pattern]) => pattern.test(type))?.[1];
    return words ? `${words} (${type})` : type;
};
