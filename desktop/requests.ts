// How an area of the back end and the window speak of the same requests. The area writes one interface of
// functions and one table of channel names, and both processes take their types from there:
//
//     export interface DiskRequests { rename: (id: string, name: string) => void }
//     export const DISK_CHANNELS = { rename: "disks:rename" } as const satisfies Channels<DiskRequests>;
//
// The back end answers with `ipc.handle<DiskRequests>(DISK_CHANNELS, { rename: ... })`, the window asks with
// `backend.client<DiskRequests>(DISK_CHANNELS).rename(id, name)`. Events go the other way and are written the same
// way, as functions that answer nothing: `ipc.events` in the back end, `backend.listen` in the window.
//
// Arguments and answers are plain values. Besides what JSON can hold, bytes (as Uint8Array), dates, big integers
// and every number arrive as they were sent.

export type Area<Names> = { [Name in keyof Names]: (...given: never[]) => unknown };

/** The channel that each request or event of an area goes by. */
export type Channels<Names> = Record<keyof Names & string, string>;

/** What answers the requests. What a handler throws reaches the asker as an `Error` with the same message. */
export type Handlers<Names extends Area<Names>> = {
    [Name in keyof Names]: (...given: Parameters<Names[Name]>) => ReturnType<Names[Name]> | Promise<Awaited<ReturnType<Names[Name]>>>;
};

export type Client<Names extends Area<Names>> = {
    [Name in keyof Names]: (...given: Parameters<Names[Name]>) => Promise<Awaited<ReturnType<Names[Name]>>>;
};

export type Events<Names extends Area<Names>> = {
    [Name in keyof Names]: (...given: Parameters<Names[Name]>) => void;
};

export interface Ask {
    id: number;
    channel: string;
    given: unknown[];
}
export interface Answer {
    id: number;
    answer?: unknown;
    error?: string;
}
export interface Happening {
    channel: string;
    given: unknown[];
}

/** Close codes of the window's socket: why the back end ended the connection. */
export const CLOSED_BECAUSE = { ended: 4000, openedElsewhere: 4001 } as const;
