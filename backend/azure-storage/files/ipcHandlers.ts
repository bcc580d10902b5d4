/*
 * Connects the requests about file shares to the port of the account they name. Creating and
 * removing go through untilDone, while reading the facts and setting the quota pass the port's
 * answer on directly.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import { untilDone } from "../lostAnswers.ts";
import type { StorageTools } from "../storageAreas.ts";
import { fileChannelHandler } from "./fileChannelRunner.ts";
import type { FileShareRequests } from "./requests.ts";

export const createFileShareHandlers = ({ clients }: Pick<StorageTools, "clients">): Handlers<FileShareRequests> => ({
    create: fileChannelHandler(clients, (ops, share: string) => untilDone(ops.createShare(share))),
    remove: fileChannelHandler(clients, (ops, share: string) => untilDone(ops.removeShare(share))),
    facts: fileChannelHandler(clients, (ops, share: string) => ops.shareFacts(share)),
    setQuota: fileChannelHandler(clients, (ops, share: string, quota: number) => ops.setQuota(share, quota)),
});
