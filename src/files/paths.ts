import { onMac, onWindows } from "../workspace/keys.ts";

/** The last part of a path, whatever the system. */
export const nameOfPath = (path: string): string => path.split(/[\\/]/).findLast((part) => part !== "") ?? path;

/** Whether the path leads somewhere by itself: "/", "~", "C:\", "\\server". */
export const isWholePath = (path: string): boolean => /^(?:[/\\~]|[a-z]:)/i.test(path);

/** What no folder can be left out of: "/", "C:\", "\\server\share". */
const rootOf = (path: string): string => /^(?:[a-z]:\\|\\\\[^\\]+\\[^\\]+|\/)/i.exec(path)?.[0] ?? "";

export const pathIn = (folder: string, separator: string, name: string): string =>
    folder.endsWith(separator) ? folder + name : folder + separator + name;

/** The folders that lead to a path, the topmost first. */
export function foldersAbove(path: string, separator: string): { name: string; path: string }[] {
    const root = rootOf(path);
    const names = path.slice(root.length).split(separator).filter(Boolean);
    return [
        { name: root, path: root },
        ...names.map((name, at) => ({ name, path: pathIn(root, separator, names.slice(0, at + 1).join(separator)) })),
    ];
}

/** Whether two whole paths lead to one file. Windows and Macs find it however its letters are written. */
export const isSamePath = (one: string | undefined, other: string): boolean =>
    one === other || ((onMac || onWindows) && one?.toLowerCase() === other.toLowerCase());
