// Reads and compares the structures of two databases in a separate process, since large ones take seconds.
import type { Target } from "../connections/savedConnection.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { keepStructure, readStructure } from "../metaInfo/structureFile.ts";
import { job } from "../processes/job.ts";
import type { SchemaCompareOptions } from "./compareOptions.ts";
import type { CompareTimings } from "./compareTimings.ts";
import type { ComparedObject, CompareProgress } from "./compareTypes.ts";
import { openDatabase, readingCatalog, type OpenedDatabase } from "./openedDatabase.ts";
import { inSchemaOf } from "./inSchemaOf.ts";
import { compareSchemas } from "./schemaComparison.ts";
import { readSchema } from "./schemaReading.ts";
import { shownTexts, writeTexts, type TextPlaces } from "./shownTexts.ts";
import { tableTowards } from "./tableTowards.ts";

/** The file with a side's structure. It already exists unless the structure is to be read from a database. */
export interface SideOrder {
    file: string;
    database?: Target;
}

export interface CompareOrder {
    target: SideOrder;
    /** Without a source, the target is only read and saved. */
    source?: SideOrder;
    options: SchemaCompareOptions;
    /** The file for the texts of all objects. */
    texts: string;
}

export interface ComparedSides {
    objects: ComparedObject[];
    /** The positions of the texts, in the order of the objects. */
    places: TextPlaces[];
    /**
     * Entries of a map. The task that plans the changes rebuilds the map from them and passes it
     * to `createSameness`.
     */
    settled: [string, string][];
    timings: Record<"target" | "source", CompareTimings>;
    isPartial: boolean;
}

export default job(
    async (
        { target, source, options, texts }: CompareOrder,
        send: (part: CompareProgress) => Promise<void>,
        signal,
    ): Promise<ComparedSides> => {
        const timings: ComparedSides["timings"] = { target: {}, source: {} };
        // Filled by `take`. Sides that come from a saved structure add no session.
        const opened: OpenedDatabase[] = [];

        // Gets one side's structure, from its file or from the database. Only a side read from a
        // database has an `ask`, with which the comparison can query further.
        async function take(
            side: "target" | "source",
            { file, database }: SideOrder,
        ): Promise<{ schema: DatabaseSchema; ask?: OpenedDatabase["ask"] }> {
            if (!database) {
                const kept = await readStructure(file);
                if (!kept) {
                    throw new Error("The saved structure can't be read any more. Save it again.");
                }
                return kept;
            }
            const session = await openDatabase(readingCatalog(database), signal);
            opened.push(session);
            // Progress isn't awaited, so the reading doesn't wait for the receiver.
            const reading = await readSchema(database.connection.engine, session.ask, (part) => void send({ side, part }), options);
            timings[side] = reading.timings;
            // A message without a part marks this side as read. It is sent before the structure is
            // saved.
            void send({ side });
            // The structure is saved as it was read, before `inSchemaOf` is applied to the source,
            // because the task that plans the changes applies it again to what it loads.
            await keepStructure(file, reading.schema);
            return { schema: reading.schema, ask: session.ask };
        }

        // Both sides are read at the same time. Without a source, `read` is undefined and the task
        // ends after saving the target.
        const [own, read] = await Promise.all([take("target", target), source && take("source", source)]);
        if (!read) {
            await Promise.all(opened.map((session) => session.close()));
            return { objects: [], places: [], settled: [], timings, isPartial: false };
        }
        const other = { ...read, schema: inSchemaOf(own.schema, read.schema) };
        // The target's engine is used for both sides from here on.
        const { engine } = own.schema;
        const { objects, settled, sameness, isPartial } = await compareSchemas(engine, own, other, options);
        // The sessions stay open until here because `compareSchemas` receives each side's `ask`.
        await Promise.all(opened.map((session) => session.close()));

        // The keys must come from the comparison's own `sameness`, or the lookups by the keys of
        // `objects` below would miss.
        const mine = new Map(own.schema.objects.map((object) => [sameness.keyOf(object), object]));
        const theirs = new Map(other.schema.objects.map((object) => [sameness.keyOf(object), object]));
        // One entry per object, in the same order, so that `places[i]` belongs to `objects[i]`.
        const places = await writeTexts(
            texts,
            objects.map(({ key, state }) => {
                const [now, wanted] = [mine.get(key), theirs.get(key)];
                // Equal objects show the target's text on both sides, so differences that the
                // comparison disregards don't appear in the diff.
                if (state === "equal") {
                    return shownTexts(engine, now, now);
                }
                // A table on both sides is shown next to the design that the target would be
                // altered to, which `changeScope` also builds with `tableTowards`. In other cases
                // the source's object is shown as it is, and a missing side is undefined.
                const isChanged = now?.kind === "table" && wanted?.kind === "table";
                return shownTexts(engine, now, isChanged ? tableTowards(engine, now, wanted, sameness) : wanted);
            }),
        );
        return { objects, places, settled: [...settled], timings, isPartial };
    },
);
