// Reads the structure of a database in a separate process, since building the model of a large one takes a second.
import { rm } from "node:fs/promises";
import type { Target } from "../connections/savedConnection.ts";
import { job } from "../processes/job.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { askSession } from "./askSession.ts";
import type { ObjectName, SchemaObject } from "./schemaModel.ts";
import { readSchemaNames } from "./schemaNames.ts";
import { schemaReaders } from "./schemaReaders.ts";
import { keepStructure, readStructure } from "./structureFile.ts";

export interface MetaInfoOrder {
    /** Undefined if only the structure saved at the last start is needed. */
    target?: Target;
    /** The file that stores the structure for the next start. */
    file: string;
    /** Whether nothing is known yet, so that the saved structure should be sent first. */
    withLast: boolean;
}

export type MetaInfoPart =
    /** The saved structure has been sent. It was read at this time, in milliseconds since 1970. */
    | { is: "last"; at: number }
    | { is: "names"; names: ObjectName[] }
    /** Some of the objects, either of the saved structure or of the one that is being read. */
    | { is: "objects"; objects: SchemaObject[] };

/** The back end must parse each message, which mustn't keep it busy for long. */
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
    // A full disk doesn't keep anybody from seeing the structure. An outdated file must not stay, because dependencies are read from it.
    await keepStructure(file, schema).catch(() => rm(file, { force: true }));
    return { version: schema.version, options: schema.options };
});
