// Does what is asked with the user's files, in a process of its own: a network disk that is silent stops that process, and not
// the saving of what is typed.
import { readConnectionFile, readConnectionText } from "../connection-import/readConnections.ts";
import { usualFiles as usualConnectionFiles } from "../connection-import/usualFiles.ts";
import { answeringTask } from "../processes/answeringProcess.ts";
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

/** The path is the first of what each is given. */
export default answeringTask(works, (given, answer) => explained(String(given[0]), answer));
