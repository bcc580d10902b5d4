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

/** What a promotion copies, and over what. */
export const promoteRefs = ({ holder, path, content }: PromoteRequest): { source: ContentRef; target: ContentRef } => ({
    source: { holder, path, content },
    target: { holder, path, content: {} },
});

/**
 * Gives a file one of its older contents. Once the copy has begun, it goes on at the service whatever happens here: one that
 * is broken off would leave the file empty.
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
