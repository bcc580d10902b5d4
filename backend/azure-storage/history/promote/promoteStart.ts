import type { Call } from "../../../../desktop/requests.ts";
import { StorageRefusal } from "../../storageErrors.ts";
import type { StorageHolder } from "../../storageItems.ts";
import type { ContentName, HistoryPort } from "../historyPort.ts";
import { preparePromote } from "./promotePrepare.ts";
import { promoteProblem, type PromoteRequest } from "./promoteValidation.ts";

interface ContentRef {
    holder: StorageHolder;
    path: string;
    content: ContentName;
}

/** The source and the target of a promotion. */
export const promoteRefs = ({ holder, path, content }: PromoteRequest): { source: ContentRef; target: ContentRef } => ({
    source: { holder, path, content },
    target: { holder, path, content: {} },
});

/**
 * Replaces the content of a file with an older one. Once the copy has begun, it continues on the service whatever happens here: stopping it
 * would leave the file empty.
 */
export const createPromoteHandler =
    (port: HistoryPort) =>
    async ({ signal, send }: Call<number>, request: PromoteRequest): Promise<void> => {
        const problem = promoteProblem(request);
        if (problem) {
            throw new StorageRefusal(problem);
        }
        const { source, target } = promoteRefs(request);
        const { present } = await preparePromote(port, request, signal);
        await port.promote(target.holder, target.path, source.content, present, (share) => void send(share));
    };
