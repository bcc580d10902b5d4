/*
 * Draws one step of a plan as an SVG group, with coordinates counted from the card's own corner.
 * The title, the table with its index, and the rows are three lines of text, with a bar for the
 * share at the bottom. SVG text neither wraps nor stops at the box, so each text that may be long
 * is shortened to the room that the marks beside it leave.
 */
import type { ReactNode } from "react";
import { shortText } from "../pieces/shortText.ts";
import { isMisjudged, shownRows, shownShare } from "./findings.ts";
import { titleOf } from "./operatorKinds.ts";
import { rowsOf, type OperatorNode } from "./planLayout.ts";

/**
 * The space in pixels between the card's sides and its text.
 */
const inner = 10;

/** Draws a step of the plan: what it does, on which table, how many rows it returns, and its share of the total. */
export function drawOperator({ operator, width, height }: OperatorNode): ReactNode {
    const { on, index, share, runs, warnings } = operator;
    const rows = rowsOf(operator);
    // A card with a width of 200 has 180 left for text and for the bar.
    const room = width - 2 * inner;
    // Below, `|| undefined` leaves the attribute out. React would write `false` as the text
    // "false", and a selector for the mere attribute would still match.
    const costly = operator.isCostly;
    const isMarked = warnings.length > 0 || isMisjudged(operator);
    const percent = share === undefined ? "" : shownShare(share);
    // Estimated from the number of characters, as nothing is measured here: three characters give
    // 18 + 21 = 39. The row count gives up this much room, and a costly step's coloured box has
    // this width.
    const shareWidth = 18 + 7 * percent.length;
    return (
        <g className="operator" data-costly={costly || undefined} data-never={runs === 0 || undefined}>
            <rect className="choice-ring" x="-4" y="-4" width={width + 8} height={height + 8} rx="10" />
            <rect className="box" width={width} height={height} rx="7" />
            <text className="strong" x={inner} y="19">
                {shortText(titleOf(operator), room - (isMarked ? 18 : 0), 13, 600)}
            </text>
            {isMarked && <path className="operator-warning" d={`M${width - 16} 8l7 12h-14zM${width - 16} 12v4M${width - 16} 17.5v.5`} />}
            <text className="small" x={inner} y="38">
                {shortText([on, index !== on && index].filter(Boolean).join(" · "), room, 12)}
            </text>
            <text className="small" x={inner} y="56">
                {runs === 0 ? "never ran" : rows === undefined ? "" : shortText(shownRows(rows), room - shareWidth, 12)}
            </text>
            {costly && <rect className="operator-share" x={width - inner - shareWidth + 4} y="42" width={shareWidth} height="18" rx="4" />}
            {percent !== "" && (
                <text
                    className={costly ? "small strong operator-percent" : "small"}
                    x={width - inner - (costly ? 2 : 0)}
                    y="55.5"
                    textAnchor="end"
                >
                    {percent}
                </text>
            )}
            {share !== undefined && (
                <>
                    <rect className="operator-track" x={inner} y={height - 11} width={room} height="4" rx="2" />
                    <rect className="operator-part" x={inner} y={height - 11} width={room * share} height="4" rx="2" />
                </>
            )}
        </g>
    );
}
