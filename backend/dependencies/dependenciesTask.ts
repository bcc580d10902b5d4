// Finds the dependencies in a separate process: reading all views and routines of a large database takes seconds.
import { readStructure } from "../metaInfo/structureFile.ts";
import { job } from "../processes/job.ts";
import type { DependencyGraph } from "./dependencyTypes.ts";
import { findDependencies } from "./findDependencies.ts";

export interface DependenciesOrder {
    /** The file with the database's structure. */
    file: string;
    /** Undefined for the connection's default database. */
    database: string | undefined;
}

export default job(async ({ file, database }: DependenciesOrder): Promise<DependencyGraph> => {
    const structure = await readStructure(file);
    if (!structure) {
        throw new Error("The database's structure isn't known yet. Refresh it.");
    }
    const { engine, objects } = structure.schema;
    return {
        objects: objects.map(({ kind, schema, name, signature }) => ({ kind, schema, name, signature })),
        dependencies: findDependencies(engine, objects, database),
        at: structure.at,
    };
});
