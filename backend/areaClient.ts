import type { Ipc } from "../desktop/ipc.ts";
import type { AnswerOf, Area, Channels, PartOf } from "../desktop/requests.ts";

export type Areas = Pick<Ipc, "answer">;

interface AreaCall<Part> {
    signal: AbortSignal;
    send?: (part: Part) => void;
}

/** The requests of an area, for use by other areas of the back end. The first argument has a signal and receives partial answers. */
export type AreaClient<Names extends Area<Names>> = {
    [Name in keyof Names]: (
        call: AreaCall<PartOf<ReturnType<Names[Name]>>>,
        ...given: Parameters<Names[Name]>
    ) => Promise<AnswerOf<ReturnType<Names[Name]>>>;
};

/** Calls the requests of an area as the window does, whichever process handles them. */
export function createAreaClient<Names extends Area<Names>>(areas: Areas, channels: Channels<Names>): AreaClient<Names> {
    const requests = Object.entries<string>(channels).map(([name, channel]) => [
        name,
        ({ signal, send }: AreaCall<unknown>, ...given: unknown[]) =>
            areas.answer({ signal, send: async (part) => send?.(part) }, channel, given),
    ]);
    return Object.fromEntries(requests) as AreaClient<Names>;
}
