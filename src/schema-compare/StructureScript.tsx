/*
 * Shows the statements for the ticked objects, together with what they would lose, lack or fail
 * at, and runs them after a question. Ticking changes the set in the comparison, which makes the
 * known plan outdated; after a pause an effect asks the store for a new one, and it comes back
 * through the same property. The panel, the question and the run all use that plan. The links in
 * the warnings change the ticks, and so lead to another plan in the same way.
 */
import { useEffect, type ReactNode } from "react";
import { databaseWord } from "../connections/databasePlace.ts";
import { ScriptButtons } from "../connections/ScriptButtons.tsx";
import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ChangeStep } from "../../backend/schema-compare/compareTypes.ts";
import type { ShownPlan } from "../../backend/schema-compare/requests.ts";
import { engines } from "../../language/engines.ts";
import { Icon } from "../pieces/Icon.tsx";
import { ask } from "../pieces/questions.tsx";
import { Badge, Ring } from "../pieces/Signs.tsx";
import { keepFree, tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { openTab, writeTabText } from "../stores/workspaceStore.ts";
import { SqlText } from "../tables/SqlText.tsx";
import { objectName } from "./ObjectList.tsx";
import { changeStructure, planStructure, structureRequests, takeObjects, type StructureComparison } from "./structureStore.ts";

/** In milliseconds. The user may still be ticking objects, so the script is planned after a pause. */
const pause = 200;
/** This many warnings are shown one by one. */
const mostTold = 10;
/** This many statements fit into a question. */
const mostAsked = 20;

/**
 * The look serves both for the colour of a statement and as the spoken name of its sign.
 */
const looks: Record<ChangeStep["does"], { sign: string; look: string }> = {
    add: { sign: "+", look: "new" },
    change: { sign: "~", look: "changed" },
    drop: { sign: "−", look: "deleted" },
};

/**
 * Ends a statement with exactly one semicolon if it had none: "drop view a" becomes "drop view
 * a;", while "drop view a;" stays as it is.
 */
const written = (sql: string): string => (sql.endsWith(";") ? sql : `${sql};`);

/**
 * Stands in while there is no plan. The count of 0 matters most: it tells the buttons that there
 * is nothing to open or run.
 */
const noSteps: Pick<ShownPlan, "steps" | "count" | "told"> = { steps: [], count: 0, told: [] };

interface Props {
    tab: string;
    comparison: StructureComparison;
    target: SavedConnection;
    name: string;
}

/** The statements that make the target like the source, and the button that runs them. */
export function StructureScript({ tab, comparison, target, name }: Props): ReactNode {
    const { taken, plan: known, phase, step, found } = comparison;
    // A plan is only valid for the very set of ticks it was made for. The sets are compared by
    // identity, so changing the ticks has to create a new set, or an outdated script would be
    // shown and could be run.
    const planned = known?.taken === taken ? known.is : undefined;
    // Planning gives either steps or a failure. Both count as planned, but only the first can be
    // shown as a script and run.
    const plan = planned && "steps" in planned ? planned : undefined;
    // After a failure this is false as well, so the same ticks aren't planned again and again.
    // Changing them leads to another try.
    const isWanted = phase === "compared" && taken.size > 0 && planned === undefined;
    useEffect(() => {
        if (!isWanted) {
            return undefined;
        }
        // Does nothing until planning has begun. The timer replaces it, so the cleanup can call it
        // in either case.
        let stop = (): void => {};
        // Each change of the ticks clears the timer and starts it anew. With ticks at 0, 100 and
        // 200 ms, planning begins once, at 400 ms.
        const timer = setTimeout(() => {
            stop = planStructure(tab, taken);
        }, pause);
        // Runs on new ticks and when the tab is left, but also when the plan arrives, since
        // isWanted turns false then. The function that planStructure returned must therefore bear
        // being called after its work is done.
        return () => {
            clearTimeout(timer);
            stop();
        };
    }, [tab, taken, isWanted]);

    // Warnings and steps refer to objects by key. An unknown key gives an empty name rather than
    // an error.
    const nameOf = (key: string): string => {
        const object = found?.objects.find((other) => other.key === key);
        return object ? objectName(object) : "";
    };
    // Without ticks, a plan that may still be known is ignored. The count can be larger than the
    // number of steps, which are then only the first part: with 200 steps and a count of 500, the
    // panel adds that there are 300 more.
    const { steps, count, told } = taken.size > 0 && plan ? plan : noSteps;
    // One object can have several entries here, so this counts changes and not objects. If there
    // are any, the question says so in its title and its button is marked as dangerous.
    const losing = told.filter(({ loses }) => loses !== undefined);
    // The same message for the same object is shown once. This also keeps the texts unique, which
    // is needed because they serve as React keys.
    const failing = [...new Set(told.flatMap(({ key, fails }) => (fails === undefined ? [] : `${nameOf(key)}: ${fails}`)))];

    // Asks first and changes the database only after a positive answer. The comparison and the
    // plan are those of the rendering in which the button was pressed, so what runs is what the
    // question described, even if the ticks have changed in the meantime.
    async function run({ ahead, isTransactional }: ShownPlan): Promise<void> {
        // The target's state may leave the database open; the question then names the one the
        // connection starts with, if there is one.
        const database = comparison.of.target.database ?? startDatabase(target);
        // The text depends on whether the server can run everything in one transaction. If not, a
        // failure halfway leaves the earlier changes in place, so the user has to know that before
        // agreeing.
        const answer = await ask({
            title:
                losing.length > 0
                    ? `Change ${counted(taken.size, "object")} on ${name} and lose data?`
                    : `Change ${counted(taken.size, "object")} on ${name}?`,
            text: (
                <>
                    <p>
                        {target.production && <Badge kind="error">Production</Badge>} {target.name}
                        {database !== undefined && `, ${databaseWord(target)} ${database}`}. {counted(count, "statement")}
                        {isTransactional
                            ? " in one transaction: either all changes are made, or none."
                            : ". Each change is permanent at once, since this server can't roll them back."}
                        {isTransactional && ahead > 0 && " New enum values are added first, and stay even if the rest fails."}
                    </p>
                    {losing.slice(0, mostTold).map(({ key, loses }) => (
                        <p key={loses}>
                            {nameOf(key)}: {loses}
                        </p>
                    ))}
                    {losing.length > mostTold && <p>{counted(losing.length - mostTold, "more change")} would lose data.</p>}
                </>
            ),
            // Longer scripts are only shown in the panel.
            ...(count <= mostAsked && { sql: steps.map(({ sql }) => written(sql)).join("\n\n") }),
            stay: "Don't run",
            choices: [{ id: "run", label: `Run ${counted(count, "statement")}`, kind: losing.length > 0 ? "danger" : "next" }],
        });
        if (answer) {
            // There is an answer only if the button was pressed. That button needs a count above
            // 0, and such a count can only come from a plan, so plan is defined here.
            await changeStructure(tab, comparison, plan!, name);
        }
    }
    // Opens the whole script in a tab of its own, where it can be read or edited before it is run.
    async function openScript({ number }: ShownPlan): Promise<void> {
        try {
            // The panel may hold only some of the statements, so the full text is requested by the
            // number of the plan. It is awaited before the tab is opened, so a failed request
            // shows a message and leaves no empty tab behind.
            const text = await structureRequests.script(tab, number);
            // The tab gets the target's connection and database, so that the script belongs to the
            // side that is to be changed.
            const script = openTab("script", "Script", { language: engines[target.engine].language, ...comparison.of.target });
            writeTabText(script, () => `${text}\n`);
        } catch (error) {
            tell((error as Error).message, { failed: true });
        }
    }
    // The step counts from 0 and may be missing at first, so the progress adds 1 and stops at the
    // count: of 12 statements, no step shows 1, step 11 shows 12, and step 12 still shows 12.
    // Where one object needs another, the link depends on the ticks: if the needed one is ticked,
    // it would be dropped and the link clears its tick; if not, the link ticks it, too.
    return (
        <section ref={keepFree} className="panel structure-script" data-region="panel" aria-label="Script">
            <div className="panel-head">
                <h2>{taken.size === 0 ? "Nothing is ticked" : `Script for ${counted(taken.size, "object")}`}</h2>
                {isWanted && <Ring label="Writing the script" />}
                <span className="push" />
                {phase === "changing" ? (
                    <span role="status" className="changing">
                        <Ring /> Statement {Math.min((step ?? 0) + 1, count)} of {count}
                    </span>
                ) : (
                    <>
                        <ScriptButtons
                            isEmpty={count === 0}
                            target={name}
                            onlyReads={target.readOnly}
                            open={() => void openScript(plan!)}
                            run={() => void run(plan!)}
                        />
                    </>
                )}
            </div>
            <div className="scroll" tabIndex={0}>
                {planned && "failure" in planned && (
                    <p className="warning failed" role="alert">
                        <Icon name="failed" />
                        <span>{planned.failure}</span>
                    </p>
                )}
                {(taken.size > 0 ? (plan?.left ?? []) : []).map(({ key, why }) => (
                    <p key={`${key}${why}`} className="warning">
                        <Icon name="warning" />
                        <span>
                            {key && `${nameOf(key)}: `}
                            {why}
                        </span>
                    </p>
                ))}
                {(taken.size > 0 ? (plan?.lacking ?? []) : []).map(({ key, need }) => (
                    <p key={`${key}${need}`} className="warning">
                        <Icon name="warning" />
                        <span>
                            {nameOf(key)} needs {nameOf(need)}, which {taken.has(need) ? "would be dropped" : "isn't ticked"}.{" "}
                            <button type="button" className="link" onClick={() => takeObjects(tab, [need], !taken.has(need))}>
                                {taken.has(need) ? `Keep ${nameOf(need)}` : `Tick ${nameOf(need)}, too`}
                            </button>
                        </span>
                    </p>
                ))}
                {losing.slice(0, mostTold).map(({ key, loses }) => (
                    <p key={`${key}${loses}`} className="warning">
                        <Icon name="warning" />
                        <span>
                            Loses data: {nameOf(key)}: {loses}{" "}
                            <button type="button" className="link" onClick={() => takeObjects(tab, [key], false)}>
                                Leave {nameOf(key)} out
                            </button>
                        </span>
                    </p>
                ))}
                {losing.length > mostTold && (
                    <p className="warning">
                        <Icon name="warning" />
                        <span>{counted(losing.length - mostTold, "more change")} would lose data.</span>
                    </p>
                )}
                {failing.slice(0, mostTold).map((fails) => (
                    <p key={fails} className="warning failed">
                        <Icon name="failed" />
                        <span>{fails}</span>
                    </p>
                ))}
                <ul className="statements selectable">
                    {steps.map(({ does, sql, loses, costs }, at) => (
                        <li key={at} data-change={looks[does].look} aria-current={phase === "changing" && at === step ? "step" : undefined}>
                            <i role="img" aria-label={loses === undefined ? looks[does].look : "loses data"}>
                                {looks[does].sign}
                            </i>
                            <div>
                                <pre>
                                    <SqlText text={written(sql)} />
                                </pre>
                                {costs !== undefined && <small>{costs}</small>}
                            </div>
                        </li>
                    ))}
                    {count > steps.length && (
                        <li>
                            <small>and {counted(count - steps.length, "more statement")}. Open the script to see them all.</small>
                        </li>
                    )}
                </ul>
            </div>
        </section>
    );
}
