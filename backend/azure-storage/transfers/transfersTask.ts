// The process that transfers files. Its state is saved on the disk, so it may end at any time.
import { storageTask } from "../storageTask.ts";
import { createTransferHandlers } from "./ipcHandlers.ts";
import { TRANSFER_CHANNELS, type TransferRequests } from "./requests.ts";

// Waiting transfers try again every few seconds, so the user is asked for a missing key only once.
export default storageTask(({ handle }, tools) => handle<TransferRequests>(TRANSFER_CHANNELS, createTransferHandlers(tools)), true);
