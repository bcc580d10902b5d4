// Plans what makes one database like another, and looks whether it is still what was compared.
import { writeFile } from "node:fs/promises";
import type { Target } from "../connections/savedConnection.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { readStructure } from "../metaInfo/structureFile.ts";
import { job } from "../processes/job.ts";
import { planChanges } from "./changePlan.ts";
import type { ChangePlan, PlanInBrief } from "./compareTypes.ts";
import { openDatabase } from "./openedDatabase.ts";
import { createSameness } from "./sameness.ts";
import { readSchema } from "./schemaReading.ts";

/** All counts of a plan together may take so long (ms). */
const countingTime = 3000;

/** Nobody reads more statements; the script has all. */
const mostSteps = 200;
/** Who ticks what these need sees the next ones. */
const mostLacking = 20;

export interface ChangesOrder {
    /** Takes the plan. Without it those objects are wanted that others have changed meanwhile. */
    plan?: string;
    database: Target;
    files: Record<"target" | "source", string>;
    settled: [string, string][];
    taken: string[];
}

async function structureOf(file: string): Promise<DatabaseSchema> {
    const kept = await readStructure(file);
    if (!kept) {
        throw new Error("This comparison is no longer kept. Compare again.");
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

export default job(async ({ plan, database, files, settled, taken }: ChangesOrder, _, signal): Promise<PlanInBrief | string[]> => {
    const { engine } = database.connection;
    const target = await structureOf(files.target);
    const session = await openDatabase(database, signal, countingTime);
    try {
        if (plan !== undefined) {
            const source = await structureOf(files.source);
            const sameness = createSameness(engine, [target, source], new Map(settled));
            const planned = await planChanges(engine, { target, source, sameness }, new Set(taken), session);
            await writeFile(plan, JSON.stringify(planned), { mode: 0o600 });
            return inBrief(planned);
        }
        const { schema } = await readSchema(engine, session.ask, () => {});
        const sameness = createSameness(engine, [target, schema]);
        const now = new Map(schema.objects.map((object) => [sameness.keyOf(object), object]));
        const known = new Map(target.objects.map((object) => [sameness.keyOf(object), object]));
        return taken.filter((key) => {
            const [before, after] = [known.get(key), now.get(key)];
            return before && after ? !sameness.isSame(before, after) : before !== after;
        });
    } finally {
        await session.close();
    }
});
