import { growingName } from "../growingName.ts";
import type { CopyDestination, CopyTargetPort } from "./copyPort.ts";

export interface ReadDestination {
    growing?: CopyDestination;
    own?: CopyDestination;
}

/** What the service has of a copy, whoever began it and whenever. */
export async function readDestination(
    target: Pick<CopyTargetPort, "look">,
    path: string,
    job: string,
    signal: AbortSignal,
): Promise<ReadDestination> {
    const [growing, own] = await Promise.all([target.look(growingName(path, job), signal), target.look(path, signal)]);
    return { growing, own };
}

/**
 * "begin" anew, "follow" the one that goes on, "name" what is whole, "settle" until it has its name, "clear" what is left of it, or
 * nothing but "done".
 */
export type CopyPhase = "begin" | "follow" | "name" | "settle" | "clear" | "done";

/** Where a copy goes on, by what the service has of it. */
export function copyPhase({ growing, own }: ReadDestination, path: string, job: string): CopyPhase {
    if (own?.copy?.from === growingName(path, job)) {
        if (own.copy.state === "pending") {
            return "settle";
        }
        if (own.copy.state === "success") {
            return growing ? "clear" : "done";
        }
    }
    return growing?.copy?.state === "success" ? "name" : growing?.copy?.state === "pending" ? "follow" : "begin";
}
