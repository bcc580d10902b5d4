// Does what is asked with the user's files, in a process of its own: a network disk that is silent stops that process, and not
// the saving of what is typed.
import type { Failure } from "../../desktop/requests.ts";
import { readConnectionFile, readConnectionText } from "../connection-import/readConnections.ts";
import { usualFiles as usualConnectionFiles } from "../connection-import/usualFiles.ts";
import type { Task } from "../processes/tasks.ts";
import { readPart } from "./fileParts.ts";
import { freePath, list, makeFolder, places } from "./folders.ts";
import { explained } from "./problems.ts";
import { look, lookAgain, readText, writeText } from "./textFiles.ts";

const works = {
    freePath,
    list,
    look,
    lookAgain,
    makeFolder,
    places,
    readConnectionFile,
    readConnectionText,
    readPart,
    readText,
    usualConnectionFiles,
    writeText,
};

export type FileWorks = typeof works;

export interface FileOrder {
    id: number;
    work: keyof FileWorks;
    /** The path first. */
    given: unknown[];
}

export type FileReport = "ready" | ({ id: number } & ({ answer: unknown } | { failure: Failure }));

const task: Task<FileOrder, FileReport> = (report) => {
    void report("ready");
    return async ({ id, work, given }) => {
        try {
            const answer = await explained(String(given[0]), () => (works[work] as (...given: unknown[]) => Promise<unknown>)(...given));
            await report({ id, answer });
        } catch (error) {
            const { message, kind, code } = error as Error & Failure;
            await report({ id, failure: { message, kind, code } });
        }
    };
};
export default task;
