import { readdir } from "node:fs/promises";
import { join } from "node:path";

/** Where transfers are kept, below the folder for storage. */
export const transfersFolder = (folder: string): string => join(folder, "transfers");

/** Whether the last start left any behind. */
export const hasTransfers = async (folder: string): Promise<boolean> => (await readdir(transfersFolder(folder)).catch(() => [])).length > 0;
