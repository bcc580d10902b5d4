import type { EngineId } from "../language/engines.ts";
import { scriptMakers } from "../language/scripts.ts";

/** The errors that the engine's grammar finds in a text; empty for valid SQL. */
export async function errorsIn(engine: EngineId, text: string): Promise<readonly unknown[]> {
    const reading = (await scriptMakers[engine]())(text).check();
    let step = reading.next();
    while (!step.done) {
        step = reading.next();
    }
    return step.value.errors;
}
