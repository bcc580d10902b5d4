/**
 * Unfinished files have a name that says so, since the service shows them until they are complete. `job` distinguishes transfers from each
 * other.
 */
export const growingName = (path: string, job: string): string => `${path}.unfinished-${job}`;
