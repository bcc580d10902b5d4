import type { AclFailure, AclStep, DataLakePort } from "../dataLakePort.ts";
import type { AclOutcome, AclProgress } from "../requests.ts";

/** More aren't kept: whoever has as many begins the whole folder anew. */
const mostFailures = 1000;

/** Goes through some items and all below them once for each step. Tells how far it is in the present one. */
export async function runAclSteps(
    port: Pick<DataLakePort, "changeAccessBelow">,
    fileSystem: string,
    paths: readonly string[],
    steps: readonly AclStep[],
    signal: AbortSignal,
    onProgress: (progress: AclProgress) => void,
): Promise<AclOutcome> {
    const failures = new Map<string, AclFailure>();
    let outcome: AclProgress = { changed: 0, failed: 0 };
    for (const step of steps) {
        outcome = { changed: 0, failed: 0 };
        for (const path of paths) {
            signal.throwIfAborted();
            await port.changeAccessBelow(fileSystem, path, step, signal, (part) => {
                outcome = { changed: outcome.changed + part.changed, failed: outcome.failed + part.failures.length };
                for (const failure of part.failures) {
                    if (failures.size < mostFailures) {
                        failures.set(failure.path, failure);
                    }
                }
                onProgress(outcome);
            });
        }
    }
    return { ...outcome, failed: Math.max(outcome.failed, failures.size), failures: [...failures.values()] };
}
