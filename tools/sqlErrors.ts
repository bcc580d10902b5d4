import type { EngineId } from "../language/engines.ts";
import { scriptMakers } from "../language/scripts.ts";

/** What the engine's grammar refuses in a text; nothing for valid SQL. */
export async function errorsIn(engine: EngineId, text: string): Promise<readonly unknown[]> {
    const reading = (await scriptMakers[engine]())(text).check();
    let step = reading.next();
    while (!step.done) {
        step = reading.next();
    }
    return step.value.errors;
}
