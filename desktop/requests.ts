// How an area of the back end and the window speak of the same requests. The area writes one interface of
// functions and one table of channel names, and both processes take their types from there:
//
//     export interface DiskRequests {
//         rename: (id: string, name: string) => void;
//         copy: (id: string) => Lasting<{ percent: number }, string>;
//     }
//     export const DISK_CHANNELS = { rename: "disks:rename", copy: "disks:copy" } as const satisfies Channels<DiskRequests>;
//
// The back end answers with `ipc.handle<DiskRequests>(DISK_CHANNELS, { rename: ..., copy: { lasting: ... } })`, the
// window asks with `backend.client<DiskRequests>(DISK_CHANNELS).rename(id, name)`. Events go the other way and are
// written the same way, as functions that answer nothing: `ipc.events` in the back end, `backend.listen` in the window.
//
// A request whose interface answers `Lasting` is told when to end, and may send parts before its answer.
// docs/architecture.md has a whole one.
//
// Arguments and answers are plain values. Besides what JSON can hold, bytes (as Uint8Array), dates, big integers
// and every number arrive as they were sent.

export type Area<Names> = { [Name in keyof Names]: (...given: never[]) => unknown };

/** The channel of each request or event of an area. */
export type Channels<Names> = Record<keyof Names & string, string>;

declare const part: unique symbol;
declare const answer: unique symbol;

/** The answer of a lasting request. It exists only in the types: the handler returns the answer itself. */
export interface Lasting<Part, Answer = void> {
    readonly [part]: Part;
    readonly [answer]: Answer;
}

export type PartOf<Returned> = Returned extends Lasting<infer Part, unknown> ? Part : never;
export type AnswerOf<Returned> = Returned extends Lasting<unknown, infer Answer> ? Answer : Awaited<Returned>;

/** What a lasting request's handler receives before the request's own arguments. */
export interface Call<Part = unknown> {
    /** Aborts when the user cancels, when the window closes or reloads, and when the program ends. */
    signal: AbortSignal;
    /** Settles when the part has left this process. Handlers that send much data wait for it. */
    send: (part: Part) => Promise<void>;
}

type PlainHandler<Request extends (...given: never[]) => unknown> = (
    ...given: Parameters<Request>
) => ReturnType<Request> | Promise<Awaited<ReturnType<Request>>>;

interface LastingHandler<Given extends unknown[], Part, Answer> {
    lasting: (call: Call<Part>, ...given: Given) => Answer | Promise<Answer>;
}

/** The handlers of an area's requests. An error that a handler throws reaches the caller with the fields of `Failure`. */
export type Handlers<Names extends Area<Names>> = {
    [Name in keyof Names]: [ReturnType<Names[Name]>] extends [never]
        ? PlainHandler<Names[Name]>
        : ReturnType<Names[Name]> extends Lasting<infer Part, infer Answer>
          ? LastingHandler<Parameters<Names[Name]>, Part, Answer>
          : PlainHandler<Names[Name]>;
};

/** A running request. A cancelled one still settles, with whatever its handler returns in that case. */
export interface Pending<Part, Answer> extends Promise<Answer> {
    onPart(listener: (part: Part) => void): this;
    cancel(): void;
}

export type Client<Names extends Area<Names>> = {
    [Name in keyof Names]: (
        ...given: Parameters<Names[Name]>
    ) => ReturnType<Names[Name]> extends Lasting<unknown, unknown>
        ? Pending<PartOf<ReturnType<Names[Name]>>, AnswerOf<ReturnType<Names[Name]>>>
        : Promise<Awaited<ReturnType<Names[Name]>>>;
};

export type Events<Names extends Area<Names>> = {
    [Name in keyof Names]: (...given: Parameters<Names[Name]>) => void;
};

/** The fields of an error that reach the window. */
export interface Failure {
    message: string;
    /** The kind of failure, as a word that code can compare: "too_large", "TypeError". */
    kind?: string;
    /** The code of the system, the server or the service that refused: "ENOENT", "42P01". */
    code?: string;
    /** The kind of a cloud service's refusal: "conflict", "unsupported". */
    category?: string;
}

export interface Ask {
    id: number;
    channel: string;
    given: unknown[];
}
export interface Cancel {
    cancel: number;
}
export interface Answer {
    id: number;
    answer?: unknown;
    failure?: Failure;
}
export interface Part {
    id: number;
    part: unknown;
}
export interface Happening {
    channel: string;
    given: unknown[];
}

/** Close codes of the window's socket: why the back end ended the connection. */
export const CLOSED_BECAUSE = { ended: 4000, openedElsewhere: 4001 } as const;
