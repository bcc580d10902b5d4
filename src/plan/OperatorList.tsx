/*
 * Shows the operators of a plan as a table that is used with the pointer or the keyboard. The
 * indentation of the first column stands for the depth in the plan, which is worked out from the
 * inputs of each operator. The component doesn't keep the selection: it reports a choice through
 * `choose` and gets it back as `chosen`.
 */
import { useEffect, useRef, type KeyboardEvent, type ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";
import { rowByKey } from "../pieces/rowByKey.ts";
import { isMisjudged, shownCount, shownShare, shownTime } from "./findings.ts";
import { titleOf } from "./operatorKinds.ts";
import type { Operator, StatementPlan } from "./plan.ts";

/**
 * An unknown count leaves the cell empty, so that it isn't taken for zero.
 */
const whole = (count: number | undefined): string => (count === undefined ? "" : shownCount(count));

/**
 * Works out how many steps each operator is away from the root, without recursion, so a very deep
 * plan can't exhaust the stack.
 */
function levels(root: Operator): Map<Operator, number> {
    const found = new Map<Operator, number>([[root, 0]]);
    // A loop over a map also visits entries that are added during the loop.
    for (const [operator, level] of found) {
        // The root has 0, its inputs get 1, and their inputs 2.
        operator.inputs.forEach((input) => found.set(input, level + 1));
    }
    return found;
}

interface Props {
    plan: StatementPlan;
    /**
     * The operator's id. It must also be its position in `plan.operators`, because the keys move
     * it as a row number.
     */
    chosen: number;
    choose: (id: number) => void;
}

/** The operators as a table, from the result to the tables, each above its inputs. */
export function OperatorList({ plan, chosen, choose }: Props): ReactNode {
    const { operators, root, isReal, measure } = plan;
    const region = useRef<HTMLDivElement>(null);
    // Each operator in the list must be reachable from the root, or its row has no level. The
    // indentation grows by 14 pixels a level, so level 3 starts at 12 + 42 = 54, and it stops
    // growing at level 30.
    const level = levels(root);
    // Runs after rendering, when the new row already has `aria-selected`. With "nearest", a row
    // that is in view doesn't move.
    useEffect(() => {
        region.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    }, [chosen]);
    const press = (event: KeyboardEvent): void => {
        // Undefined for a key that doesn't move the selection.
        const next = rowByKey(event, chosen, operators.length);
        if (next !== undefined) {
            choose(next);
        }
    };
    // The conditions of the head cells are repeated in the body and must stay the same there, or
    // the values end up under the wrong heading.
    return (
        <div className="operator-list" ref={region} tabIndex={0} data-focus onKeyDown={press}>
            <table role="grid" aria-label="Steps of the plan">
                <thead>
                    <tr>
                        <th>Step</th>
                        <th>On</th>
                        {measure && <th data-number>Share</th>}
                        {measure === "time" && <th data-number>Time</th>}
                        {isReal && <th data-number>Rows</th>}
                        <th data-number>{isReal ? "Expected" : "Rows"}</th>
                    </tr>
                </thead>
                <tbody>
                    {operators.map((operator) => (
                        <tr
                            key={operator.id}
                            aria-selected={operator.id === chosen}
                            data-costly={operator.isCostly || undefined}
                            onClick={() => choose(operator.id)}
                        >
                            <td style={{ paddingLeft: 12 + 14 * Math.min(30, level.get(operator)!) }}>
                                {titleOf(operator)}
                                {(operator.warnings.length > 0 || isMisjudged(operator)) && <Icon name="warning" label="Warning" />}
                            </td>
                            <td>{[operator.on, operator.index].filter(Boolean).join(" · ")}</td>
                            {measure && <td data-number>{shownShare(operator.share ?? 0)}</td>}
                            {measure === "time" && <td data-number>{shownTime(operator.own ?? 0)}</td>}
                            {isReal && <td data-number>{operator.runs === 0 ? "never ran" : whole(operator.rows)}</td>}
                            <td data-number>{whole(operator.expectedRows)}</td>
                        </tr>
                    ))}
                </tbody>
            </table>
        </div>
    );
}
