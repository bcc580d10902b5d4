// Works with the user's files in a separate process. If a network disk doesn't answer, only that process is blocked, and Pelquin can still
// save what the user types.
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

/** The first argument of each function is a path, which is used in error messages. */
export default answeringTask(works, (given, answer) => explained(String(given[0]), answer));
