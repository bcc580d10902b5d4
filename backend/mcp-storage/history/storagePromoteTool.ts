/*
 * Puts the content of an older version or snapshot back into a blob. It notes the blob's current
 * etag, checks the request, asks the user and only then promotes, passing that etag along so that
 * a change made in the meantime is noticed.
 */
import { createAreaClient } from "../../areaClient.ts";
import { AP_HISTORY_CHANNELS, type HistoryRequests } from "../../azure-storage/history/requests.ts";
import { promoteProblem } from "../../azure-storage/history/promote/promoteValidation.ts";
import { asLine, asName } from "../../mcp-server/assistantGate.ts";
import type { ToolAnswer, ToolCall } from "../../mcp-server/toolTable.ts";
import { changeStorage, foldersOf, readStorage, type StorageToolSurroundings } from "../storageAccess.ts";

interface Promotion {
    account: string;
    container: string;
    path: string;
    version?: string;
    snapshot?: string;
}

/** Restores an older version of a blob. Fails if the blob has changed since the user was asked. */
export async function runPromoteTool(
    surroundings: StorageToolSurroundings,
    { account, container, path, version, snapshot }: Promotion,
    call: ToolCall,
): Promise<ToolAnswer> {
    const holder = { account, kind: "container", name: container } as const;
    // Read before the question, because it stands for the state that the user decides on. It is
    // undefined if no blob is found at the path.
    const known = await readStorage(
        surroundings,
        account,
        call,
        `Look at ${path}`,
        async () => (await foldersOf(surroundings).look(call, holder, path))?.etag,
    );
    const request = { holder, path, content: { version, snapshot }, known };
    // Checked before the question, so the user is never asked about a request that can't be
    // carried out.
    const problem = promoteProblem(request);
    if (problem) {
        throw new Error(problem.message);
    }
    // Names the source for the question and the answer; a version takes precedence over a snapshot
    // here.
    const content = version === undefined ? `snapshot ${snapshot}` : `version ${version}`;
    const change = {
        title: `Let the assistant restore an older version of ${asName(path)}?`,
        button: "Restore it",
        shown: `${asLine(`${container}/${path}`)}\ngets the content of ${content}.\nIts current content is kept as a version or a snapshot.`,
    };
    return changeStorage(surroundings, account, call, change, async () => {
        const history = createAreaClient<HistoryRequests>(surroundings.areas, AP_HISTORY_CHANNELS);
        // The progress arrives as a share of the whole, so it is reported out of 1: a share of 0.5
        // is half.
        await history.promote({ signal: call.signal, send: (share) => call.progress(share, 1, "Copying") }, request);
        return { text: `${path} has the content of ${content} now.`, data: { path } };
    });
}
