// Plans what makes one database like another, and looks whether it is still what was compared.
import type { Target } from "../connections/savedConnection.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { readStructure } from "../metaInfo/structureFile.ts";
import { job } from "../processes/job.ts";
import { planChanges } from "./changePlan.ts";
import type { ChangePlan } from "./compareTypes.ts";
import { openDatabase } from "./openedDatabase.ts";
import { createSameness } from "./sameness.ts";
import { readSchema } from "./schemaReading.ts";

/** All counts of a plan together may take so long (ms). */
const countingTime = 3000;

export interface ChangesOrder {
    /** Whether a plan is wanted, or the names of those objects that others have changed meanwhile. */
    does: "plan" | "check";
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

export default job(async ({ does, database, files, settled, taken }: ChangesOrder, _, signal): Promise<ChangePlan | string[]> => {
    const { engine } = database.connection;
    const target = await structureOf(files.target);
    const session = await openDatabase(database, signal, countingTime);
    try {
        if (does === "plan") {
            const source = await structureOf(files.source);
            const sameness = createSameness(engine, [target, source], new Map(settled));
            return await planChanges(engine, { target, source, sameness }, new Set(taken), session);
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
