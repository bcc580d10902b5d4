import { readdir } from "node:fs/promises";
import { join } from "node:path";

/** The folder for transfers inside the one for storage. */
export const transfersFolder = (folder: string): string => join(folder, "transfers");

/** Whether the last start left any transfers in the list. */
export const hasTransfers = async (folder: string): Promise<boolean> => (await readdir(transfersFolder(folder)).catch(() => [])).length > 0;
