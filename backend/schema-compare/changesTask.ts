// Plans the changes that make one database like another, and checks whether the database has changed since the comparison.
import { readFile, writeFile } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { readStructure } from "../metaInfo/structureFile.ts";
import { job } from "../processes/job.ts";
import { grantsOn, planChanges } from "./changePlan.ts";
import type { ChangePlan, PlanInBrief } from "./compareTypes.ts";
import { inSchemaOf } from "./inSchemaOf.ts";
import { openDatabase, readingCatalog } from "./openedDatabase.ts";
import { createSameness } from "./sameness.ts";
import { readSchema } from "./schemaReading.ts";

/** Time limit for all counts of a plan together, in milliseconds. */
const countingTime = 3000;

/** Nobody reads more statements than this in the panel. The script contains all of them. */
const mostSteps = 200;
/** More appear once the user has ticked the objects that these need. */
const mostLacking = 20;

export interface ChangesOrder {
    database: Target;
    files: Record<"target" | "source", string>;
    settled: [string, string][];
    /** With `taken`, the new plan is written to the file. Without it, the file contains the plan that is about to run. */
    plan: { file: string; taken?: string[] };
}

async function structureOf(file: string): Promise<DatabaseSchema> {
    const kept = await readStructure(file);
    if (!kept) {
        throw new Error("This comparison is no longer available. Compare again.");
    }
    return kept.schema;
}

function inBrief({ ahead, steps, left, lacking }: ChangePlan): PlanInBrief {
    const all = [...ahead, ...steps];
    return {
        count: all.length,
        steps: all.slice(0, mostSteps),
        told: all.filter(({ loses, fails }) => loses ?? fails).map(({ key, loses, fails }) => ({ key, loses, fails })),
        ahead: ahead.length,
        left,
        lacking: lacking.slice(0, mostLacking),
    };
}

/** The names of the objects that others have changed since the comparison, if the plan would undo those changes. */
async function changedSince(
    engine: EngineId,
    before: DatabaseSchema,
    { touched, madeAgain, grants }: ChangePlan,
    ask: AskRows,
): Promise<string[]> {
    const { schema } = await readSchema(engine, ask, () => {});
    const sameness = createSameness(engine, [before, schema]);
    const now = new Map(schema.objects.map((object) => [sameness.keyOf(object), object]));
    const known = new Map(before.objects.map((object) => [sameness.keyOf(object), object]));
    const changed = touched.flatMap((key) => {
        const [own, other] = [known.get(key), now.get(key)];
        return (own && other ? sameness.isSame(own, other) : own === other) ? [] : (own ?? other)!;
    });
    const tables = new Set(touched.flatMap((key) => known.get(key) ?? []).map(({ schema: of, name }) => JSON.stringify([of, name])));
    const added = schema.objects.filter(
        (object) => "table" in object && !known.has(sameness.keyOf(object)) && tables.has(JSON.stringify([object.schema, object.table])),
    );
    const rightsOn = grantsOn[engine];
    if (changed.length + added.length === 0 && rightsOn) {
        const rights = await rightsOn(
            ask,
            madeAgain.map((key) => now.get(key)!),
        );
        return isDeepStrictEqual(rights, grants) ? [] : ["The owners or rights of recreated objects"];
    }
    return [...changed, ...added].map(({ name }) => name);
}

export default job(async ({ plan, database, files, settled }: ChangesOrder, _, signal): Promise<PlanInBrief | string[]> => {
    const { engine } = database.connection;
    const target = await structureOf(files.target);
    const session = await openDatabase(plan.taken ? database : readingCatalog(database), signal, countingTime);
    try {
        if (plan.taken) {
            const source = inSchemaOf(target, await structureOf(files.source));
            const sameness = createSameness(engine, [target, source], new Map(settled));
            const planned = await planChanges(engine, { target, source, sameness }, new Set(plan.taken), session);
            await writeFile(plan.file, JSON.stringify(planned), { mode: 0o600 });
            return inBrief(planned);
        }
        const planned = JSON.parse(await readFile(plan.file, "utf8")) as ChangePlan;
        return await changedSince(engine, target, planned, session.ask);
    } finally {
        await session.close();
    }
});
