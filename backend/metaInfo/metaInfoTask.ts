// Reads the structure of a database, in a process of its own: building the whole of a large one takes a second.
import type { Target } from "../connections/savedConnection.ts";
import { job } from "../processes/job.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { askSession } from "./askSession.ts";
import type { ObjectName, SchemaObject } from "./schemaModel.ts";
import { readSchemaNames } from "./schemaNames.ts";
import { schemaReaders } from "./schemaReaders.ts";
import { keepStructure, readStructure } from "./structureFile.ts";

export interface MetaInfoOrder {
    /** Absent when only what the last start left is wanted. */
    target?: Target;
    /** Where the structure is kept for the next start. */
    file: string;
    /** Whether nothing is known yet, so that what the last start left is wanted first. */
    withLast: boolean;
}

export type MetaInfoPart =
    /** How things were at that time, in milliseconds since 1970. */
    | { is: "last"; at: number }
    | { is: "names"; names: ObjectName[] }
    /** Some of the objects of a whole structure: either the last time's or the one that is now read. */
    | { is: "objects"; objects: SchemaObject[] };

/** The back end takes them apart again, and must not be busy with that for long. */
const objectsAtOnce = 250;

export default job(async ({ target, file, withLast }: MetaInfoOrder, send: (part: MetaInfoPart) => Promise<void>, signal) => {
    const sendObjects = async (objects: SchemaObject[]): Promise<void> => {
        for (let at = 0; at < objects.length; at += objectsAtOnce) {
            await send({ is: "objects", objects: objects.slice(at, at + objectsAtOnce) });
        }
    };
    const last = withLast ? await readStructure(file) : undefined;
    if (last) {
        await sendObjects(last.schema.objects);
        await send({ is: "last", at: last.at });
    }
    if (!target) {
        return undefined;
    }
    const { engine } = target.connection;
    const session = await openEngineSession(target, () => {});
    signal.addEventListener("abort", () => session.cancel());
    const ask = askSession(session);
    if (!last) {
        await send({ is: "names", names: await readSchemaNames(engine, ask) });
    }
    const schema = await schemaReaders[engine](ask);
    await session.close();
    await sendObjects(schema.objects);
    await keepStructure(file, schema);
    return { version: schema.version, options: schema.options };
});
