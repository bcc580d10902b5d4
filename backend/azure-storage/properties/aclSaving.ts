import { isDeepStrictEqual } from "node:util";
import { wasRepeated } from "../lostAnswers.ts";
import { serviceError } from "../serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import type { ReadAcl, ResourceAcl, ResourceAclPort } from "./resourceAclPort.ts";

const listOf = ({ publicAccess, policies }: ResourceAcl): ResourceAcl => ({ publicAccess, policies });

/** Writes an access list, unless someone has changed it since it was read. If nothing would change, nothing is written. */
export async function saveAcl(port: ResourceAclPort, read: ReadAcl, wanted: ResourceAcl): Promise<ReadAcl> {
    const present = await port.read();
    if (!isDeepStrictEqual(listOf(present), listOf(read))) {
        throw new StorageRefusal(
            storageError("conflict", "Someone has changed the access to this container since it was read. Refresh it, then decide again.", {
                code: "ConditionNotMet",
            }),
        );
    }
    if (isDeepStrictEqual(listOf(wanted), listOf(read))) {
        return present;
    }
    try {
        await port.write(wanted, present.changed);
    } catch (error) {
        // If its answer was lost, the first request has changed the list, and the repeated one is refused for this reason.
        if (!wasRepeated(error) || (serviceError(error) as StorageError).code !== "ConditionNotMet") {
            throw error;
        }
    }
    return port.read();
}
