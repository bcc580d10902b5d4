// The process that transfers files. Its state is saved on the disk, so it may end at any time.
import { storageTask } from "../storageTask.ts";
import { createTransferHandlers } from "./ipcHandlers.ts";
import { TRANSFER_CHANNELS, type TransferRequests } from "./requests.ts";

export default storageTask(({ handle }, tools) => handle<TransferRequests>(TRANSFER_CHANNELS, createTransferHandlers(tools)));
