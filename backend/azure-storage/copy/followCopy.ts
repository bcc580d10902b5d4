import { setTimeout as wait } from "node:timers/promises";
import { growingName } from "../growingName.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import type { CopyTargetPort } from "./copyPort.ts";
import { copyPhase, readDestination } from "./copyStartPhase.ts";

/** Between two polls of a copy's progress, in milliseconds: the first pause, and the longest. */
const pauses = { first: 200, longest: 5000 };

/** Waits until the service has copied everything. The copy continues even if nobody waits. */
export async function followCopy(
    target: Pick<CopyTargetPort, "look">,
    path: string,
    signal: AbortSignal,
    progress: (bytes: number) => void = () => {},
): Promise<void> {
    let told = 0;
    for (let pause = pauses.first; ; pause = Math.min(2 * pause, pauses.longest)) {
        const { copy, size } = (await target.look(path, signal)) ?? {};
        if (copy?.state !== "pending" && copy?.state !== "success") {
            throw new StorageRefusal(
                storageError("unknown", `The service stopped the copy${copy?.why ? `: ${copy.why}` : ""}. Try it again.`),
            );
        }
        const done = copy.state === "success" ? size! : copy.done;
        progress(done - told);
        told = done;
        if (copy.state === "success") {
            return;
        }
        await wait(pause, undefined, { signal });
    }
}

/**
 * Removes the temporary file of a copy. If the service is already copying it to its final name, waits for the end first: otherwise a part
 * would stay.
 */
export async function discardGrowing(target: CopyTargetPort, path: string, job: string): Promise<void> {
    const { signal } = new AbortController();
    const destination = await readDestination(target, path, job, signal);
    const { growing } = destination;
    if (copyPhase(destination, path, job) === "settle") {
        await followCopy(target, path, signal);
    }
    if (growing?.copy?.state === "pending") {
        await target.stop(growingName(path, job), growing.copy.id);
    }
    if (growing) {
        await target.remove(growingName(path, job));
    }
}
