/** Messages for the system's error codes, in the user's terms. */
const meanings: Record<string, (path: string) => string> = {
    ENOENT: (path) => `${path} doesn't exist.`,
    ENOTDIR: (path) => `A part of ${path} is a file, not a folder.`,
    EISDIR: (path) => `${path} is a folder.`,
    EEXIST: (path) => `${path} already exists.`,
    EACCES: (path) => `You don't have permission to do this with ${path}.`,
    EPERM: (path) => `You don't have permission to do this with ${path}.`,
    EROFS: (path) => `${path} is on a read-only disk.`,
    ENOSPC: (path) => `The disk of ${path} is full. Nothing was changed.`,
    EDQUOT: (path) => `Your disk quota for ${path} is used up. Nothing was changed.`,
    ELOOP: (path) => `${path} is a link that points to itself.`,
    ENAMETOOLONG: (path) => `The name ${path} is too long for this disk.`,
    EBUSY: (path) => `${path} is in use by another program. Close it there and try again.`,
};

export const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException | undefined)?.code ?? "";

/** Turns an error of the system into a sentence for the user and keeps its code. Pelquin's own errors stay as they are. */
export function inWords(path: string, error: unknown): unknown {
    const meaning = (error as NodeJS.ErrnoException | undefined)?.syscall === undefined ? undefined : meanings[codeOf(error)];
    return meaning ? Object.assign(new Error(meaning(path), { cause: error }), { code: codeOf(error) }) : error;
}

export async function explained<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
    try {
        return await work();
    } catch (error) {
        throw inWords(path, error);
    }
}

/** Returns undefined if the file or folder doesn't exist. */
export async function ifThere<Result>(work: Promise<Result>): Promise<Result | undefined> {
    try {
        return await work;
    } catch (error) {
        if (codeOf(error) === "ENOENT" || codeOf(error) === "ENOTDIR") {
            return undefined;
        }
        throw error;
    }
}
