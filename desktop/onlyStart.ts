import { setTimeout as wait } from "node:timers/promises";
import { lockFolder } from "./folderLock.ts";
import { readLastStart, type LastStart } from "./lastStart.ts";
import { isRunning } from "./processes.ts";
import { showRunningProgram } from "./runningProgram.ts";
import { StartProblem } from "./userData.ts";

/** The right to write the user data. Only one process has it at a time. */
export interface Ownership {
    last: LastStart | undefined;
    release: () => void;
}

/** How long (ms) a running program may be silent. One that is just starting hasn't yet written down where it can be reached. */
const patience = 3000;

function lock(userData: string): { release: () => void } | undefined {
    try {
        return lockFolder(userData);
    } catch (error) {
        throw new StartProblem(
            `Pelquin could not lock ${userData}, so another one might write there, too: ${(error as Error).message}\n`
                + "Name a folder on a disk of this machine in the environment variable PELQUIN_DATA.",
            { cause: error },
        );
    }
}

function describeSilentOne(userData: string, last: LastStart | undefined): string {
    const isHere = last?.process !== undefined && last.ended === undefined && isRunning(last.process);
    return isHere
        ? `Pelquin is running already (process ${last.process}), but has not answered for ${patience / 1000} s.\n`
              + `It may be busy: start again in a moment. If it stays silent, end process ${last.process} and start again.`
        : `Another Pelquin, perhaps on another machine, uses ${userData} and does not answer.\n`
              + "End that one, or name another folder in the environment variable PELQUIN_DATA.";
}

/**
 * Makes this the only start that may write the user data. If another one is running, its window comes to the front and this start has
 * nothing to do (undefined); `tell` says so to the user. A start of a newer build stays and waits until the running one makes way.
 */
export async function becomeOnlyStart(userData: string, build: string, tell: (message: string) => void): Promise<Ownership | undefined> {
    let hasWaited = false;
    for (let silentSince = Date.now(); Date.now() - silentSince < patience; await wait(100)) {
        const locked = lock(userData);
        const last = readLastStart(userData);
        if (locked) {
            if (hasWaited && last?.ended === "closed") {
                locked.release();
                tell("The older Pelquin was closed.");
                return undefined;
            }
            return { last, release: locked.release };
        }
        const running = last && (await showRunningProgram(last, build));
        if (running?.mayMakeWay) {
            tell("An older Pelquin is running. Its window offers to restart as this new one.");
            await running.ended;
            hasWaited = true;
        } else if (running?.shown !== undefined) {
            tell(
                `Pelquin is running already; ${running.shown ? "its window is in front now" : "it has just told a new address where it was started"}.`,
            );
            return undefined;
        }
        if (running) {
            // The other program is about to end, which takes a few seconds at most.
            silentSince = Date.now();
        }
    }
    throw new StartProblem(describeSilentOne(userData, readLastStart(userData)));
}
