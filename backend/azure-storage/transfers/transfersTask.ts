// The process that carries files from here to there. What it is doing lies on the disk, so it may end at any moment.
import { storageTask } from "../storageTask.ts";
import { createTransferHandlers } from "./ipcHandlers.ts";
import { TRANSFER_CHANNELS, type TransferRequests } from "./requests.ts";

export default storageTask(({ handle }, tools) => handle<TransferRequests>(TRANSFER_CHANNELS, createTransferHandlers(tools)));
