import type { AclFailure, AclStep, DataLakePort } from "../dataLakePort.ts";
import type { AclOutcome, AclProgress } from "../requests.ts";

/** The most failures that are kept. If there are more, the user has to start again with the complete folder. */
const mostFailures = 1000;

/** Goes through some items and everything in them, once for each step. Reports the progress of the current step. */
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
