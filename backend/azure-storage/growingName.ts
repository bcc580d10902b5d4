import { folderOf } from "./storageItems.ts";
import { joinName } from "./transfers/localPlaces.ts";

/**
 * Unfinished files have a name that says so, since the service shows them until they are complete. `job` distinguishes transfers from each
 * other. A long name is shortened, since file shares have the same limit as this computer.
 */
export function growingName(path: string, job: string): string {
    const folder = folderOf(path);
    return folder + joinName(path.slice(folder.length), `.unfinished-${job}`);
}
