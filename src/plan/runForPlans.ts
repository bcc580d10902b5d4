import type { RunStatement } from "../../backend/sessions/requests.ts";
import type { RunStep } from "../../language/console/consoleRun.ts";
import type { EngineId } from "../../language/engines.ts";
import { wordsIn } from "../../language/reader/index.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import type { ScriptState } from "../tabs/script/scriptTab.tsx";
import { hasRealPlans } from "./realPlans.ts";

const changes = new Set(["INSERT", "UPDATE", "DELETE", "MERGE", "REPLACE", "TRUNCATE"]);

/** The changes that a statement begins with, or has in a query of its own. `FOR UPDATE` and a function named REPLACE are none. */
function changeIn(text: string, engine: EngineId): string | undefined {
    const words = wordsIn(text, engine);
    return words.find(
        ({ kind, key }, at) =>
            kind === "word"
            && changes.has(key)
            && words[at - 1]?.key !== "FOR"
            && words[at - 1]?.key !== "ON"
            && words[at + 1]?.key !== "(",
    )?.key;
}

type WithPlan = Pick<RunStatement, "withPlan" | "takenBack">;

/** How steps run where the tab gives real plans. Asks before data would be changed for a plan; nothing when the user doesn't want that. */
export async function realPlansOf(steps: RunStep[], { connection, realPlans: isWanted }: ScriptState): Promise<WithPlan | undefined> {
    const on = connectionOf(connection);
    if (!isWanted || !on || !hasRealPlans(connection)) {
        return {};
    }
    const changing = steps.filter(({ text, message }) => !message && changeIn(text, on.engine));
    const [first] = changing;
    if (!first) {
        return { withPlan: true };
    }
    const isAlone = steps.length === 1;
    const choice = await ask({
        title: isAlone
            ? `The real plan of this ${changeIn(first.text, on.engine)} runs it on ${on.name}`
            : `${changing.length === 1 ? "A statement" : `${changing.length} statements`} of this run will change data on ${on.name}`,
        text: isAlone
            ? "Its changes can be taken back as soon as the plan is there. Numbers drawn from sequences, and tables without transactions, stay changed."
            : "A real plan comes from running its statement.",
        sql: first.text.length <= 2000 ? first.text : undefined,
        stay: "Don't run",
        choices: [
            ...(isAlone ? [{ id: "takeBack" as const, label: "Run and take back" }] : []),
            { id: "keep", label: "Run and keep the changes" },
        ],
    });
    return choice && { withPlan: true, takenBack: choice === "takeBack" };
}
