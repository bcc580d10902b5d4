/*
 * Keeps one comparison for each tab and answers the requests about it. Comparing runs a job that
 * fills files with both structures and their texts. Planning runs another job that turns the
 * chosen keys into a script file with a number of its own. Showing or running a script needs that
 * number, and running first checks that the database is still as it was compared. Saved structures
 * are files that outlive the tabs and can take the place of the source.
 */
import { mkdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Handlers } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { checkPlace, placeOf, type Target } from "../connections/savedConnection.ts";
import type { ComparePlace } from "../data-compare/compareTypes.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { openResultsFolder, type ResultsFolder } from "../result-cache/resultsFolder.ts";
import { createSavedItems } from "../savedItems.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { isTransactional } from "../table-designer/designerOffers.ts";
import { runSteps, structureNumber } from "../table-designer/runSteps.ts";
import { structureScript } from "../table-designer/structureScript.ts";
import { normalizeCompareOptions, snapshotCoversOptions } from "./compareOptions.ts";
import type { ChangesOrder } from "./changesTask.ts";
import type { ComparedSides, SideOrder } from "./compareTask.ts";
import type { ChangePlan, ChangeStep, PlanInBrief, SchemaPlace } from "./compareTypes.ts";
import { watchPrograms } from "./faultyPrograms.ts";
import type { ChangesMade, SchemaCompareRequests, SchemaSnapshot } from "./requests.ts";
import { readTexts } from "./shownTexts.ts";

/**
 * What is remembered between the requests of a tab. Large contents stay in files, and only their
 * paths are kept here.
 */
interface Comparison extends Omit<ComparedSides, "timings"> {
    target: ComparePlace;
    /** Where the target's connection led at the time of the comparison. */
    place: string;
    engine: EngineId;
    /**
     * With a saved structure as the source, `source` is the path of its lasting file, which is
     * therefore not in `own`.
     */
    files: Record<"target" | "source" | "texts", string>;
    /** Files that are deleted with the comparison. */
    own: string[];
    /**
     * The keys of the latest plan request. The array itself also tells requests apart, because it
     * is compared by identity.
     */
    taken: string[];
    /**
     * Undefined while a plan is being made and after one has failed, so no script can be shown or
     * run then.
     */
    plan?: { number: number; file: string };
}

interface Surroundings {
    processes: Processes;
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
    metaInfo: Pick<MetaInfoStore, "restructured">;
    userData: string;
    /** The folder for files that are deleted when the program ends. */
    home: string;
}

export interface SchemaComparisons {
    handlers: Handlers<SchemaCompareRequests>;
    /** Deletes the files of all comparisons. */
    end(): Promise<void>;
}

/** Keeps the comparisons of the windows' tabs, plans and runs their scripts, and stores saved structures. */
export function createSchemaComparisons({ processes, open, targetOf, metaInfo, userData, home }: Surroundings): SchemaComparisons {
    const comparisons = new Map<string, Comparison>();
    const snapshots = createSavedItems<SchemaSnapshot>(join(userData, "schemaSnapshots.json"), "saved structures");
    const snapshotFile = (id: string): string => join(userData, "schemaSnapshots", `${id}.json.gz`);
    // Opened by the first comparison that gets past its checks.
    let folder: ResultsFolder | undefined;
    // Counts comparisons and plans of all tabs together, so no number comes up twice. Comparison 1
    // writes "1-target" and "1-texts", and if its plan is next, that becomes number 2 in
    // "1-texts-2".
    let number = 0;

    // The entry goes before the files do, so a request that arrives in the meantime fails in
    // `known` instead of reading a deleted file. A tab without a comparison is fine.
    async function forget(tab: string): Promise<void> {
        const known = comparisons.get(tab);
        comparisons.delete(tab);
        await Promise.all((known?.own ?? []).map((file) => rm(file, { force: true })));
    }

    // A file that can't be deleted doesn't fail the request. It is taken off the list all the
    // same.
    async function removeFile(comparison: Comparison, file: string): Promise<void> {
        await rm(file, { force: true }).catch(() => {});
        comparison.own = comparison.own.filter((other) => other !== file);
    }

    const placed = async ({ connection, database }: ComparePlace): Promise<Target> => inDatabase(await targetOf(connection), database);

    function known(tab: string): Comparison {
        const comparison = comparisons.get(tab);
        if (!comparison) {
            throw new Error("This comparison is no longer available. Compare again.");
        }
        return comparison;
    }

    /** Returns the compared database, or fails if the connection now leads elsewhere. */
    async function targetNow({ target, place }: Comparison): Promise<Target> {
        // The connection is resolved anew, because its settings may have been edited since the
        // comparison.
        const now = await placed(target);
        checkPlace(now.connection, place, "Compare again.");
        return now;
    }

    async function snapshotOf(id: string): Promise<SchemaSnapshot> {
        const snapshot = (await snapshots.list()).find((saved) => saved.id === id);
        if (!snapshot) {
            throw new Error("The saved structure has been removed. Choose another side.");
        }
        return snapshot;
    }

    // Needs no session: a saved structure has its engine noted in the list, and a connection has
    // it in its settings.
    async function engineOf(place: SchemaPlace): Promise<EngineId> {
        return "snapshot" in place ? (await snapshotOf(place.snapshot)).engine : (await targetOf(place.connection)).connection.engine;
    }

    // With `taken` in the plan, callers read the result as a description of the new script. With
    // the file alone, they read it as the names of objects that have changed since the comparison.
    async function work(comparison: Comparison, plan: ChangesOrder["plan"], signal: AbortSignal): Promise<PlanInBrief | string[]> {
        const { files, settled } = comparison;
        return doJob(processes, "schemaChanges", { database: await targetNow(comparison), files, settled, plan }, signal);
    }

    // A missing plan fails in the same way as a newer one, because undefined never equals the
    // number shown.
    async function planOf({ plan }: Comparison, shown: number): Promise<ChangePlan> {
        if (plan?.number !== shown) {
            throw new Error("The script has changed since it was shown. Look at it again.");
        }
        return JSON.parse(await readFile(plan.file, "utf8")) as ChangePlan;
    }

    const handlers: Handlers<SchemaCompareRequests> = {
        compare: {
            async lasting({ signal, send }, tab, target, source, options) {
                // The old comparison goes before anything can fail, so after a failed attempt the
                // tab has none, rather than one that doesn't fit the chosen sides.
                await forget(tab);
                const [engine, other] = [await engineOf(target), await engineOf(source)];
                if (engine !== other) {
                    throw new Error("Structures can only be compared between databases of the same engine. Choose another side.");
                }
                // The options a structure was saved with limit what its file contains. Without
                // this check, objects left out at that time would look as if the source lacked
                // them.
                if ("snapshot" in source && !snapshotCoversOptions((await snapshotOf(source.snapshot)).options, options)) {
                    throw new Error("The saved structure doesn't contain everything that you want to compare. Save it again.");
                }
                folder ??= openResultsFolder(home);
                number += 1;
                // Reads `number` at each call, so the calls have to come before the next await.
                // After that, another tab may have raised it.
                const fileOf = (name: string): string => join(folder!.path, `${number}-${name}`);
                const files = {
                    target: fileOf("target"),
                    source: "snapshot" in source ? snapshotFile(source.snapshot) : fileOf("source"),
                    texts: fileOf("texts"),
                };
                // A saved structure is left out, or closing the tab would delete it.
                const own = Object.values(files).filter((file) => file !== ("snapshot" in source ? files.source : undefined));
                const database = await placed(target);
                const order: { target: SideOrder; source: SideOrder } = {
                    target: { file: files.target, database },
                    source: { file: files.source, ...(!("snapshot" in source) && { database: await placed(source) }) },
                };
                try {
                    const { timings, ...compared } = await doJob(
                        processes,
                        "schemaCompare",
                        { ...order, options: normalizeCompareOptions(options), texts: files.texts },
                        signal,
                        (part) => void send(part),
                    );
                    // The tab may have been closed, or may already be comparing something else.
                    signal.throwIfAborted();
                    // The place is taken from the target that was actually compared, so
                    // `targetNow` notices if the connection leads elsewhere later.
                    comparisons.set(tab, { ...compared, target, place: placeOf(database.connection), engine, files, own, taken: [] });
                    const remark =
                        "One of the logins may not see everything. Objects, texts and rules of foreign keys that it can't see aren't compared.";
                    return { objects: compared.objects, timings, remarks: compared.isPartial ? [remark] : [] };
                } catch (error) {
                    // After a failure or an abort no comparison refers to these files, so `forget`
                    // would never find them.
                    await Promise.all(own.map((file) => rm(file, { force: true })));
                    throw error;
                }
            },
        },
        async texts(tab, key) {
            const { objects, places, files } = known(tab);
            // `places` runs parallel to `objects`, so one index serves both. An unknown key gives
            // two empty texts.
            const at = objects.findIndex((object) => object.key === key);
            return at < 0 ? ["", ""] : readTexts(files.texts, places[at]!);
        },
        plan: {
            async lasting({ signal }, tab, taken) {
                const comparison = known(tab);
                const before = comparison.plan;
                comparison.taken = taken;
                // Withdrawn before the job starts, so the old script can't be run while the choice
                // is already a different one.
                comparison.plan = undefined;
                // Kept apart from `number`, which other requests may raise while the job runs.
                const own = (number += 1);
                const file = `${comparison.files.texts}-${own}`;
                // Listed before the job starts, so closing the tab in the meantime covers this
                // file too.
                comparison.own.push(file);
                let plan: PlanInBrief;
                try {
                    plan = (await work(comparison, { file, taken }, signal)) as PlanInBrief;
                    // A later request for this tab has put its own array here. The result of this
                    // one then doesn't become the plan, and its number is refused by `planOf`.
                    if (comparison.taken === taken) {
                        comparison.plan = { number: own, file };
                    }
                } finally {
                    // Each file contains a complete script, and every tick creates another one.
                    const left = [before?.file, comparison.plan?.file === file ? undefined : file];
                    // The previous file goes in any case, the new one only if it didn't become the
                    // plan. If plan 4 follows plan 2, success deletes the file of 2, and failure
                    // deletes both.
                    await Promise.all(left.map((old) => old !== undefined && removeFile(comparison, old)));
                }
                return { ...plan, number: own, isTransactional: isTransactional(comparison.engine) };
            },
        },
        async script(tab, shown) {
            const comparison = known(tab);
            const { engine, objects } = comparison;
            const { ahead, steps } = await planOf(comparison, shown);
            // The texts of Oracle's programs rarely contain the schema, and another login may run the script.
            const [{ schema = "" } = {}] = engine === "oracle" ? objects : [];
            // For other engines the list of objects is empty, so `schema` is an empty string and
            // the line is left out. The same happens if an Oracle comparison found no objects.
            const place = schema ? [`ALTER SESSION SET CURRENT_SCHEMA = ${nameInSql(engine, schema)}`] : [];
            const [first, others] = [ahead, steps].map((part) => part.map(({ sql }) => sql));
            return structureScript(engine, others!, [...place, ...first!]);
        },
        run: {
            async lasting({ signal, send }, tab, shown): Promise<ChangesMade> {
                const comparison = known(tab);
                const { target, engine } = comparison;
                // Taken in the same turn as the number check in `planOf`, so both concern the same
                // plan even if a new one is requested later. Without a plan the empty path is
                // never used, because `planOf` fails.
                const { file = "" } = comparison.plan ?? {};
                const plan = await planOf(comparison, shown);
                const { connection } = await targetNow(comparison);
                if (connection.readOnly) {
                    throw new Error(`${connection.name} is a read-only connection.`);
                }
                const session = await open(target.connection, target.database, signal);
                try {
                    // Taken before the structure is read again, so the number can't already
                    // include a change that the check below has missed.
                    let structure = await structureNumber(session, engine);
                    const names = (await work(comparison, { file }, signal)) as string[];
                    // No step has run yet, so the database is left as it is.
                    if (names.length > 0) {
                        return { is: "changed", names };
                    }
                    // Reading the structure again may have taken a while, and the connection may have changed.
                    await targetNow(comparison);
                    let before = 0;
                    const programs = watchPrograms(session);
                    // The steps ahead run first and separately. If a later step is refused, they
                    // have already been run and are counted in `done`.
                    for (const steps of [plan.ahead, plan.steps].filter(({ length }) => length > 0)) {
                        const refused = await runSteps(
                            programs.session,
                            engine,
                            steps,
                            signal,
                            (step) => void send(before + step),
                            structure,
                        );
                        if (refused) {
                            const { error, step, done, isUnknown } = refused;
                            // Some database errors carry further explanation in `detail`. It is
                            // added to the message if there is any.
                            const { detail } = error as { detail?: string };
                            const why = [error.message, detail].filter(Boolean).join(" ");
                            return {
                                is: "refused",
                                ...(step && { step: step as ChangeStep }),
                                why,
                                done: before + done,
                                ...(isUnknown && { isUnknown }),
                            };
                        }
                        // Makes progress and `done` count across both parts. After 2 steps ahead,
                        // step 1 of the main part is sent as 3.
                        before += steps.length;
                        // The steps have changed the structure themselves, so the next part needs
                        // a new number to start from.
                        structure = await structureNumber(session, engine);
                    }
                    // Oracle creates a program even if it doesn't compile, and the statement
                    // itself succeeds. Such faults have to be asked for separately.
                    const faults = engine === "oracle" ? await programs.faults() : [];
                    return { is: "done", ...(faults.length > 0 && { faults }) };
                } finally {
                    // Also reached after a refusal or an error, when some steps may have taken
                    // effect. That is why the stored structure is reported as changed in every
                    // case.
                    await session.close();
                    metaInfo.restructured(target.connection, target.database);
                }
            },
        },
        forget,
        snapshots: snapshots.list,
        saveSnapshot: {
            async lasting({ signal, send }, place, name) {
                const database = await placed(place);
                const id = crypto.randomUUID();
                await mkdir(join(userData, "schemaSnapshots"), { recursive: true });
                // The options are saved with the structure, so a later comparison can tell whether
                // it covers what is wanted.
                const options = normalizeCompareOptions();
                // Without a source, the job has only one structure to read, and there is no path
                // for texts.
                const order = { target: { file: snapshotFile(id), database }, options, texts: "" };
                try {
                    await doJob(processes, "schemaCompare", order, signal, (part) => void send(part));
                    const snapshot: SchemaSnapshot = { id, name, engine: database.connection.engine, at: Date.now(), options };
                    // Listed only after the job has finished, so an entry never stands for a
                    // half-written file. If saving the list fails, the file is deleted below.
                    await snapshots.save(snapshot);
                    return snapshot;
                } catch (error) {
                    await rm(snapshotFile(id), { force: true });
                    throw error;
                }
            },
        },
        async removeSnapshot(id) {
            const { id: known } = await snapshotOf(id);
            // The entry goes before the file. If deleting the file fails, no entry is left that
            // leads to nothing.
            await snapshots.remove(known);
            await rm(snapshotFile(known), { force: true });
        },
    };
    // If nothing was compared, no folder has been opened and there is nothing to remove.
    return { handlers, end: async () => folder?.remove() };
}
