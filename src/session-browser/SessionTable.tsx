/*
 * Draws the session rows it is given as a grid, one table row each, indented by level. It keeps no
 * state of its own: the chosen index comes in through the props, and clicks, keys and right-clicks
 * go back out through the callbacks, so a new choice shows only when the parent passes a new
 * index. The order of the rows is also the parent's; the tree shape comes from that order together
 * with each row's level.
 */
import { useEffect, type KeyboardEvent, type MouseEvent, type ReactNode } from "react";
import { readsList } from "../../backend/session-browser/sessionTypes.ts";
import { Icon } from "../pieces/Icon.tsx";
import { rowByKey } from "../pieces/rowByKey.ts";
import { Badge } from "../pieces/Signs.tsx";
import { SqlText } from "../tables/SqlText.tsx";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";
import type { SessionRow } from "./blockingRows.ts";
import { shownSeconds, whoIs } from "./sessionWords.ts";

/**
 * Keyed by the session's `does`, so a new state there needs a word here.
 */
const stateWords = { runs: "Running", waits: "Waiting", sleeps: "Sleeping", hidden: "Unknown" };

/** Rows at deeper levels aren't indented any further. */
const deepest = 8;

interface Props {
    rows: readonly SessionRow[];
    /** The index of the chosen row; -1 for none. */
    chosen: number;
    choose: (row: SessionRow) => void;
    /**
     * Called for Delete on whichever row is chosen. Whether that session may be ended is for the
     * parent to decide.
     */
    end: (row: SessionRow) => void;
    offer: (event: MouseEvent, row: SessionRow) => void;
}

/** Sessions as a tree: each one is below the session that it is waiting for. */
export function SessionTable({ rows, chosen, choose, end, offer }: Props): ReactNode {
    const region = useFirstFocus<HTMLDivElement>();
    // An index of -1 gives undefined here. The effect depends on this id and not on the index,
    // because a new list can move the same session to another index.
    const chosenId = rows[chosen]?.session.id;
    useEffect(() => {
        // Only a new choice scrolls the view, never a new list.
        region.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    }, [region, chosenId]);
    const press = (event: KeyboardEvent): void => {
        // Undefined means that the key doesn't move the choice. Index 0 is a valid answer, so the
        // test below compares with undefined.
        const next = rowByKey(event, chosen, rows.length);
        if (next !== undefined) {
            choose(rows[next]!);
        } else if (event.key === "Delete" && rows[chosen]) {
            end(rows[chosen]);
        }
    };
    return (
        <div className="session-list" ref={region} tabIndex={0} data-focus onKeyDown={press}>
            <table role="grid" aria-label="Sessions, each below the one that it waits for">
                <thead>
                    <tr>
                        <th>Session</th>
                        <th className="session-who">Who</th>
                        <th>State</th>
                        <th>Waits for</th>
                        <th data-number>Since</th>
                        <th>Statement</th>
                    </tr>
                </thead>
                <tbody>
                    {rows.map((row, at) => {
                        // In the "Waits for" cell, a wait for session 7 and object "t" shows "7,
                        // t". A blocking id that isn't a positive number, such as "system", is
                        // left out and only the object remains. Without a wait, the session's own
                        // `waitsFor` is shown.
                        const { session, level, wait } = row;
                        const { id, does, transactionSeconds, waitsFor, statement, stays, isOurs } = session;
                        // The left padding is 12 plus 20 per level: 72 at level 3, and 172 at
                        // level 8 and below. The key includes the start, so a later session with
                        // the same id gets a new table row.
                        return (
                            <tr
                                key={`${id} ${session.started}`}
                                aria-selected={at === chosen}
                                onClick={() => choose(row)}
                                onContextMenu={(event) => {
                                    // Chosen first, so that the highlighted row is the one that
                                    // the menu acts on.
                                    choose(row);
                                    offer(event, row);
                                }}
                            >
                                <td style={{ paddingLeft: 12 + 20 * Math.min(level, deepest) }}>
                                    {level > 0 && <Icon name="below" />}
                                    {Number(id) > 0 ? id : "–"}
                                    {stays === readsList ? <Badge>This list</Badge> : isOurs && <Badge>This window</Badge>}
                                </td>
                                <td className="session-who">{whoIs(session)}</td>
                                <td>
                                    {stateWords[does]}
                                    {does === "sleeps" && transactionSeconds !== undefined && (
                                        <Badge kind="pending">Open transaction</Badge>
                                    )}
                                </td>
                                <td>
                                    {wait ? [Number(wait.blocking) > 0 && wait.blocking, wait.object].filter(Boolean).join(", ") : waitsFor}
                                </td>
                                <td data-number>{shownSeconds(wait?.seconds ?? session.seconds)}</td>
                                <td>
                                    <code>
                                        <SqlText text={statement.replaceAll(/\s+/g, " ")} />
                                    </code>
                                </td>
                            </tr>
                        );
                    })}
                </tbody>
            </table>
        </div>
    );
}
