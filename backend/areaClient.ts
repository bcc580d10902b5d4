import type { Ipc } from "../desktop/ipc.ts";
import type { AnswerOf, Area, Channels, PartOf } from "../desktop/requests.ts";

export type Areas = Pick<Ipc, "answer">;

interface AreaCall<Part> {
    signal: AbortSignal;
    send?: (part: Part) => void;
}

/** An area's requests for others in the back end. Each begins with who asks and hears its parts. */
export type AreaClient<Names extends Area<Names>> = {
    [Name in keyof Names]: (
        call: AreaCall<PartOf<ReturnType<Names[Name]>>>,
        ...given: Parameters<Names[Name]>
    ) => Promise<AnswerOf<ReturnType<Names[Name]>>>;
};

/** Asks an area as the window does, whichever process answers. */
export function createAreaClient<Names extends Area<Names>>(areas: Areas, channels: Channels<Names>): AreaClient<Names> {
    const requests = Object.entries<string>(channels).map(([name, channel]) => [
        name,
        ({ signal, send }: AreaCall<unknown>, ...given: unknown[]) =>
            areas.answer({ signal, send: async (part) => send?.(part) }, channel, given),
    ]);
    return Object.fromEntries(requests) as AreaClient<Names>;
}
