/*
 * Decides, before a run, whether its steps run with real plans and whether their changes are
 * rolled back. An empty object stands for an ordinary run without plans, while undefined means
 * that the user declined, so a caller has to tell the two apart. The user is only asked if at
 * least one step would change data.
 */
import { canBeTakenBack, changeIn } from "../../backend/execution-plan/changes.ts";
import type { RunStatement } from "../../backend/sessions/requests.ts";
import type { RunStep } from "../../language/console/consoleRun.ts";
import type { EngineId } from "../../language/engines.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { ask } from "../pieces/questions.tsx";
import type { ScriptState } from "../tabs/script/scriptTab.tsx";
import { hasRealPlans } from "./realPlans.ts";

type WithPlan = Pick<RunStatement, "withPlan" | "takenBack">;

const whatElseStays: Partial<Record<EngineId, string>> = {
    mysql: ", and tables that don't support transactions keep their changes",
    oracle: ", and triggers with a transaction of their own keep what they wrote",
};

const whatGoesBack = (engine: EngineId): string =>
    `Its changes can be rolled back as soon as the plan has been read. Numbers drawn from sequences stay used${whatElseStays[engine] ?? ""}.`;

/**
 * How to run the steps if the tab asks for real plans. Asks the user first if data would be changed for a plan; returns undefined if the
 * user cancels.
 */
export async function realPlansOf(steps: RunStep[], { connection, realPlans: isWanted }: ScriptState): Promise<WithPlan | undefined> {
    const on = connectionOf(connection);
    if (!isWanted || !on || !hasRealPlans(connection)) {
        return {};
    }
    // A step that carries a message isn't counted as changing, whatever its text. If nothing is
    // left, the plans are read without a question.
    const changing = steps.filter(({ text, message }) => !message && changeIn(text, on.engine));
    const [first] = changing;
    if (!first) {
        return { withPlan: true };
    }
    const isAlone = steps.length === 1;
    // Rolling back is only offered for a run of one statement. With two steps, of which one
    // changes data, the only choice besides cancelling is to keep the changes.
    const mayGoBack = isAlone && canBeTakenBack(first.text, on.engine);
    const choice = await ask({
        title: isAlone
            ? `The real plan of this ${changeIn(first.text, on.engine)} runs it on ${on.name}`
            : `${changing.length === 1 ? "A statement" : `${changing.length} statements`} of this run will change data on ${on.name}`,
        text: mayGoBack ? whatGoesBack(on.engine) : "A real plan requires running the statement. Its changes are permanent.",
        sql: first.text.length <= 2000 ? first.text : undefined,
        stay: "Don't run",
        choices: [
            ...(mayGoBack ? [{ id: "takeBack" as const, label: "Run and roll back" }] : []),
            { id: "keep", label: "Run and keep the changes" },
        ],
    });
    // A missing choice passes through as it is and becomes the undefined that cancels the run.
    return choice && { withPlan: true, takenBack: choice === "takeBack" };
}
