import { onMac, onWindows } from "../workspace/keys.ts";

/** Returns the last part of a path from any system. */
export const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast((part) => part !== "") ?? path;

/** Whether the path is absolute: "/", "~", "C:\", "\\server". Names of files may begin with "~", too, as those of open documents do. */
export const isWholePath = (path: string): boolean => /^(?:[/\\]|(?:~|[a-z]:)(?:$|[/\\]))/i.test(path);

/** Returns the root of a path: "/", "C:\", "\\server\share". */
const rootOf = (path: string): string => /^(?:[a-z]:\\|\\\\[^\\]+\\[^\\]+|\/)/i.exec(path)?.[0] ?? "";

export const pathIn = (folder: string, separator: string, name: string): string =>
    folder.endsWith(separator) ? folder + name : folder + separator + name;

/** Returns the folders above a path, starting at the root. */
export function foldersAbove(path: string, separator: string): { name: string; path: string }[] {
    const root = rootOf(path);
    const names = path.slice(root.length).split(separator).filter(Boolean);
    return [
        { name: root, path: root },
        ...names.map((name, at) => ({ name, path: pathIn(root, separator, names.slice(0, at + 1).join(separator)) })),
    ];
}

/** Whether two absolute paths lead to the same file. Windows and Macs ignore upper and lower case. */
export const isSamePath = (one: string | undefined, other: string): boolean =>
    one === other || ((onMac || onWindows) && one?.toLowerCase() === other.toLowerCase());
