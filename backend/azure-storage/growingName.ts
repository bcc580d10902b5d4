/** What isn't whole grows under a name that says so, wherever the service shows it meanwhile. `job` tells one work's from another's. */
export const growingName = (path: string, job: string): string => `${path}.unfinished-${job}`;
