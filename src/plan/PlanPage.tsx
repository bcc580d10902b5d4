/*
 * Shows the page of a plan tab. The tab's state holds only choices and the origin, while the plan
 * itself is in the plan store under the tab's id, and is restored from there on if the store has
 * nothing for a tab that had one. Depending on what has been read, the page is an opener, a
 * waiting message, or the plan with its bar and status. All choices of view, statement and
 * operator go through `setState`, and the parts below are drawn from the new state.
 */
import { useEffect, useId, useLayoutEffect, useMemo, useRef, type ReactNode } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { Graph } from "../pieces/Graph.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import { RandomDotmSpinner } from "../pieces/RandomDotmSpinner.tsx";
import { EngineSign } from "../pieces/Signs.tsx";
import { shownSecond } from "../pieces/shownTimes.ts";
import { Split } from "../pieces/Split.tsx";
import { useGivenFiles } from "../tabs/deadlock/useGivenFiles.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { finding, shownShare } from "./findings.ts";
import { drawOperator } from "./OperatorCard.tsx";
import { OperatorList } from "./OperatorList.tsx";
import { OperatorPanel } from "./OperatorPanel.tsx";
import { takePlanFile } from "./openPlanFile.ts";
import { costliest } from "./planCommands.ts";
import type { ReadStatement } from "./planDocument.ts";
import { layOutPlan } from "./planLayout.ts";
import { mayTakeKeys } from "../workspace/focus.ts";
import { PlanOpener } from "./PlanOpener.tsx";
import { restorePlans, shownStatement, usePlanStore } from "./planStore.ts";
import { planViews, type PlanState, type PlanView } from "./planTab.tsx";
import { PlanText } from "./PlanText.tsx";
import "./plan.css";

const viewNames: Record<PlanView, string> = { picture: "Picture", list: "List", text: "Text" };
/**
 * A file has no prefix, so the status line starts with its name.
 */
const originNames: Record<PlanState["origin"], string> = { estimated: "Estimated plan of ", real: "Real plan of ", file: "" };

/**
 * Puts a statement on one line for the menu. A text of 71 characters or more is cut to 69 and an
 * ellipsis, 70 in all.
 */
const shortened = (text: string): string => {
    const line = text.replaceAll(/\s+/g, " ").trim();
    return line.length > 70 ? `${line.slice(0, 69)}…` : line;
};

function Views({ state, setState }: Pick<TabProps<PlanState>, "state" | "setState">): ReactNode {
    // Radio buttons with the same name exclude each other across the page, so two open plans need
    // different names.
    const group = useId();
    return (
        <div className="segments" role="radiogroup" aria-label="View">
            {planViews.map((view) => (
                <label key={view}>
                    <input type="radio" name={group} checked={view === state.view} onChange={() => setState({ ...state, view })} />
                    {viewNames[view]}
                </label>
            ))}
        </div>
    );
}

/** The choice between the statements of a batch. */
function Statements({
    statements,
    shown,
    state,
    setState,
}: Omit<TabProps<PlanState>, "id"> & { statements: ReadStatement[]; shown: ReadStatement }): ReactNode {
    // Statements without a total count as 0. Totals of 30 and 10 give shares of 0.75 and 0.25. If
    // the sum is 0, no shares are shown, which also avoids dividing by it.
    const total = statements.reduce((sum, statement) => sum + (statement.total ?? 0), 0);
    const entries = (): MenuEntries =>
        statements.map((statement, at) => ({
            label: `${at + 1}. ${shortened(statement.text ?? "A statement without its text")}`,
            keys: total > 0 && statement.total !== undefined ? shownShare(statement.total / total) : undefined,
            isChosen: statement === shown,
            // An operator's number only means something within its statement. Without it, the new
            // statement starts with its costliest operator.
            run: () => setState({ ...state, statement: at, operator: undefined }),
        }));
    // The statement is found by identity, so `shown` must be an element of `statements` and not a
    // copy.
    return (
        <MenuButton entries={entries}>
            <button type="button" className="quiet-button">
                Statement {statements.indexOf(shown) + 1} of {statements.length}
                <Icon name="choose" />
            </button>
        </MenuButton>
    );
}

function Bar({ state, setState, children }: Omit<TabProps<PlanState>, "id"> & { children?: ReactNode }): ReactNode {
    // The sign and name are left out if there is no such connection.
    const connection = useConnection(state.connection);
    return (
        <div className="bar" data-region="bar">
            {connection && (
                <span className="connection plan-connection">
                    <EngineSign engine={connection.engine} />
                    <span>{connection.name}</span>
                </span>
            )}
            <Views state={state} setState={setState} />
            {children}
            <span className="push" />
            {state.origin === "estimated" && (
                <CommandButton command="planAgain" icon="refresh">
                    Estimate again
                </CommandButton>
            )}
            <CommandButton command="copyPlan" icon="copy">
                Copy plan
            </CommandButton>
        </div>
    );
}

function Statement({ plan, state, setState }: Omit<TabProps<PlanState>, "id"> & { plan: ReadStatement }): ReactNode {
    // Kept until another plan is shown, so choosing an operator or another view doesn't lay out
    // the plan again.
    const graph = useMemo(() => layOutPlan(plan), [plan]);
    const { sentence, more } = useMemo(() => finding(plan), [plan]);
    // Without a choice, -1 finds nothing and the costliest operator is taken. The same happens if
    // the stored number is beyond the end of the list. The plan must have at least one operator.
    const chosen = plan.operators[state.operator ?? -1] ?? costliest(plan.operators)[0]!;
    // Expects a number, as the list passes it. The graph works with ids as text, so they are
    // converted on the way in and out.
    const choose = (operator: number): void => setState({ ...state, operator });
    return (
        <>
            <h1 className="sentence selectable">
                {sentence}
                {more !== undefined && <small>{more}</small>}
            </h1>
            <Split name="plan" direction="column" sized="last" size={230} least={80} leastRest={140} label="Height of the details">
                <div className="plan-view" data-region="content">
                    {state.view === "picture" ? (
                        <Graph
                            label={`Plan of ${state.source}`}
                            graph={graph}
                            chosen={String(chosen.id)}
                            choose={(id) => choose(Number(id))}
                            draw={drawOperator}
                        />
                    ) : (
                        <OperatorList plan={plan} chosen={chosen.id} choose={choose} />
                    )}
                </div>
                <OperatorPanel operator={chosen} plan={plan} connection={state.connection} />
            </Split>
        </>
    );
}

/**
 * Tells where the plan comes from, with the line and the time of reading if they are known.
 */
function Status({ state: { source, origin, line, at } }: { state: PlanState }): ReactNode {
    return (
        <footer className="script-status">
            <span>
                {originNames[origin]}
                {source}
                {line !== undefined && `, line ${line}`}
            </span>
            <span className="status-position">{at !== undefined && `Read at ${shownSecond(at)}`}</span>
        </footer>
    );
}

export default function PlanPage({ id, state, setState }: TabProps<PlanState>): ReactNode {
    // Selects just this tab's entry. It is undefined until a plan has been put into the store.
    const shown = usePlanStore(({ plans }) => plans.get(id));
    const isOver = useGivenFiles((file) => void takePlanFile(id, state, file), "Pasted plan");
    // An empty `source` means that the tab hasn't had a plan yet, so there is nothing to restore.
    const isToBeRestored = shown === undefined && state.source !== "";
    useEffect(() => {
        // The effect depends on this flag and not on the whole state, so changing the view in the
        // meantime doesn't start another restoration.
        if (isToBeRestored) {
            void restorePlans(id);
        }
    }, [id, isToBeRestored]);

    // Both are missing while nothing is in the store, and `reading` may still be missing
    // afterwards.
    const { written = [], reading } = shown ?? {};
    const page = useRef<HTMLDivElement>(null);
    // The tab was activated before its content was ready.
    useLayoutEffect(() => {
        // There is no page element while the waiting message is shown. The check keeps the focus
        // from being taken from a place where the user is working.
        if (page.current && mayTakeKeys(page.current)) {
            page.current.querySelector<HTMLElement>("[data-focus]")?.focus();
        }
    }, [reading]);
    // The opener is also shown for a refused plan, except in the text view, where the raw text can
    // still be read if there is any.
    if (state.source === "" || (reading && "refusal" in reading && (state.view !== "text" || written.length === 0))) {
        const refusal = reading && "refusal" in reading ? reading.refusal : undefined;
        // With something written, the bar stays above the refusal, so that the user can switch to
        // the text.
        return (
            <div className="plan-page" data-over={isOver || undefined} ref={page}>
                {written.length > 0 && <Bar state={state} setState={setState} />}
                <PlanOpener id={id} state={state} refusal={refusal} />
            </div>
        );
    }
    // The tab has a source, but its plan hasn't been restored or read yet.
    if (!reading) {
        return (
            <p className="plan-problem" role="status">
                <RandomDotmSpinner color="var(--accent)" /> Reading the plan
            </p>
        );
    }
    // A refused plan gets this far only in the text view. It has no statements, so `plan` is
    // undefined and the first written document is shown. Otherwise the text is the document that
    // the shown statement came from.
    const statements = "statements" in reading ? reading.statements : [];
    const plan = statements.length > 0 ? shownStatement(statements, state) : undefined;
    return (
        <div className="plan-page" data-over={isOver || undefined} ref={page}>
            <Bar state={state} setState={setState}>
                {statements.length > 1 && <Statements statements={statements} shown={plan!} state={state} setState={setState} />}
            </Bar>
            {state.view === "text" || !plan ? (
                <div className="plan-view" data-region="content">
                    <PlanText raw={written[plan?.written ?? 0]!.raw} />
                </div>
            ) : (
                <Statement plan={plan} state={state} setState={setState} />
            )}
            <Status state={state} />
        </div>
    );
}
