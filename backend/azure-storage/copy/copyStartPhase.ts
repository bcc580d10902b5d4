import { growingName } from "../growingName.ts";
import type { CopyDestination, CopyTargetPort } from "./copyPort.ts";

export interface ReadDestination {
    growing?: CopyDestination;
    own?: CopyDestination;
}

/** Returns what the service knows about a copy, even if another start of the program began it. */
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
 * The next step: "begin" again, "follow" the running copy, "name" the complete file, "settle" until it has its final name, "clear" the
 * temporary file, or nothing if "done".
 */
export type CopyPhase = "begin" | "follow" | "name" | "settle" | "clear" | "done";

/** Returns the step with which a copy continues, according to what the service reports. */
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
