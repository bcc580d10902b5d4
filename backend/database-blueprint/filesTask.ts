// Reads blueprints in a separate process, since they may be on a network drive that no longer answers.
import type { EngineId } from "../../language/engines.ts";
import { job } from "../processes/job.ts";
import { readBundle } from "./readBundle.ts";
import { removeObsolete } from "./writeBundle.ts";

export interface BlueprintFilesOrder {
    path: string;
    /** The script whose text is requested. */
    script?: string;
    /** Files to remove. */
    obsolete?: string[];
}

export interface BlueprintFilesAnswer {
    engine: EngineId;
    scripts: string[];
    text?: string;
}

export default job(async ({ path, script, obsolete = [] }: BlueprintFilesOrder): Promise<BlueprintFilesAnswer> => {
    await removeObsolete(path, obsolete);
    const { manifest, scripts } = await readBundle(path);
    const wanted = scripts.find((other) => other.path === script);
    if (script !== undefined && !wanted) {
        throw new Error(`${script} no longer exists.`);
    }
    return { engine: manifest.engine, scripts: scripts.map((other) => other.path), ...(wanted && { text: await wanted.read() }) };
});
