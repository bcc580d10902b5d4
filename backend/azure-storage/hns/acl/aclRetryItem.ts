import { isFolder } from "../../storageItems.ts";
import type { DataLakePort } from "../dataLakePort.ts";
import type { AclChange, AclOutcome, AclProgress } from "../requests.ts";
import { runAclSteps } from "./aclRun.ts";

/**
 * Returns where the change starts again for an item that failed. The service may have skipped the content of a folder that it couldn't
 * change, so the retry includes everything in that folder, and possibly other failed items.
 */
export const retryTargetFor = (path: string, failed: readonly string[]): string =>
    failed
        .filter((other) => isFolder(other) && path.startsWith(other))
        .reduce((outermost, other) => (other.length < outermost.length ? other : outermost), path);

export const runRetry = (
    port: Pick<DataLakePort, "changeAccessBelow">,
    { holder, steps }: AclChange,
    failed: readonly string[],
    signal: AbortSignal,
    onProgress: (progress: AclProgress) => void,
): Promise<AclOutcome> => {
    const targets = new Set(failed.map((path) => retryTargetFor(path, failed)));
    return runAclSteps(port, holder.name, [...targets], steps, signal, onProgress);
};
