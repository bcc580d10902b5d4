/*
 * Shows what one object needs and what needs it, as a picture or a list, with a sentence above, a
 * panel of actions for the chosen object and a status line below. The outer component looks up the
 * connection, the graph and the centre's position, and renders the content only once it has all
 * three. Object numbers are positions in the current graph, so the tab's state and the choice keep
 * names or keys and are looked up again in each new graph. Opening another object changes the
 * tab's state, and the content is then mounted afresh around the new centre.
 */
import { useCallback, useEffect, useId, useMemo, useRef, useState, type MouseEvent, type ReactNode } from "react";
import { changeText } from "../files/fileFacts.ts";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { DependencyGraph } from "../../backend/dependencies/dependencyTypes.ts";
import { objectKey, type ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { ConnectionLabel } from "../connections/ConnectionLabel.tsx";
import { useConnection } from "../connections/connectionStore.ts";
import { openDefinition } from "../objectTree/openObject.ts";
import { CommandButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Graph } from "../pieces/Graph.tsx";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { MenuButton, openMenu, type MenuEntries } from "../pieces/menus.tsx";
import { shortText } from "../pieces/shortText.ts";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { openTableTab, scriptEntries } from "../tables/openTableTab.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { mayTakeKeys } from "../workspace/focus.ts";
import { shownKeys } from "../workspace/keys.ts";
import { keepFree } from "../pieces/toasts.tsx";
import { DependencyList } from "./DependencyList.tsx";
import { DependencyMenuItem } from "./DependencyMenuItem.tsx";
import { useDependencies } from "./dependencyStore.ts";
import { moveTo, type DependencyState } from "./dependencyTab.tsx";
import { layOutNeighbours, type ObjectNode } from "./layOutNeighbours.ts";
import { around, mostShown } from "./neighbourhood.ts";
import "./dependencies.css";

const hasRows = (kind: ObjectName["kind"]): boolean => kind === "table" || kind === "view" || kind === "materialized view";
/**
 * A view passes both this test and the one above, a table only the one above, and a sequence or a
 * type neither. The last two are therefore left with the move to the centre as their one possible
 * action.
 */
const hasText = (kind: ObjectName["kind"]): boolean => kind !== "table" && kind !== "sequence" && kind !== "type";

/**
 * The node's x and y aren't used here: everything is drawn from the box's own corner at 0, 0. With
 * a width of 178, the name gets 162 with 8 free on both sides, the ring reaches from -4 to 182,
 * and the circle mark lies between 128 and 170 with its text centred at 149.
 */
function drawObject({ name, kind, step, isCircle, width, height }: ObjectNode): ReactNode {
    return (
        <g className={step === 0 ? "dependency-centre" : undefined}>
            <rect className="choice-ring" x="-4" y="-4" width={width + 8} height={height + 8} rx="10" />
            <rect className="box" width={width} height={height} rx="7" />
            <text className={step === 0 ? "strong" : undefined} x="8" y="17">
                {shortText(name, width - 16, 13, step === 0 ? 600 : 400)}
            </text>
            <text className="small" x="8" y="36">
                {kind}
            </text>
            {isCircle && (
                <g className="dependency-circle">
                    <rect x={width - 50} y="23" width="42" height="17" rx="4" />
                    <text x={width - 29} y="35.5" textAnchor="middle">
                        Circle
                    </text>
                </g>
            )}
        </g>
    );
}

interface Action {
    label: string;
    icon: IconName;
    shortcut?: string;
    /**
     * Menus draw an action that isn't enabled as a disabled entry, while the panel leaves it out.
     */
    isEnabled: boolean;
    run: () => void;
}

interface ContentProps extends TabProps<DependencyState> {
    connection: SavedConnection;
    graph: DependencyGraph;
    /**
     * The position of the middle object in the graph's objects. It is a valid index here, because
     * the outer component shows a notice instead when the object isn't found.
     */
    centre: number;
    /**
     * Why the last refresh failed, while an older graph is still shown.
     */
    outdated: string | undefined;
}

function Content({ id, state, connection, graph, centre, outdated }: ContentProps): ReactNode {
    const { database, steps, view } = state;
    const { objects } = graph;
    const content = useRef<HTMLDivElement>(null);
    // This runs once per mount, and the content is mounted again for each new centre, so the
    // keyboard can go on in the new picture or list after a move. The region is rendered in both
    // views, so its ref is set by the time the effect runs.
    useEffect(() => {
        if (mayTakeKeys(content.current!)) {
            content.current!.querySelector<HTMLElement>("[data-focus]")?.focus();
        }
    }, []);
    // The object is kept by its key, because its number holds for one graph only. The graph is
    // kept too, to tell whether the line still belongs to what is shown.
    const [picked, setPicked] = useState<{ key: string; line?: number; graph: DependencyGraph }>();
    // After a refresh, the same number may belong to another object.
    const choice = useMemo(() => {
        // The result is -1 when nothing was picked and also when the picked object is gone after a
        // refresh. Both cases leave no choice, and the centre stands in for it.
        const at = picked ? objects.findIndex((other) => objectKey(other) === picked.key) : -1;
        // An object survives a refresh, but its line doesn't: line numbers depend on the
        // dependencies of the graph they were picked in.
        return at < 0 ? undefined : { object: at, line: picked!.graph === graph ? picked!.line : undefined };
    }, [picked, objects, graph]);
    const choose = (next: number, line?: number): void => setPicked({ key: objectKey(objects[next]!), line, graph });
    // Only tables and views are counted, so a lone function in a second schema doesn't lengthen
    // the names. With tables in the schemas "sales" and "hr", a table is shown as "sales.product";
    // with all of them in "sales" it is just "product".
    const manySchemas = useMemo(() => new Set(objects.filter(({ kind }) => hasRows(kind)).map(({ schema }) => schema)).size > 1, [objects]);
    // The function keeps its identity while the schemas stay the same. It is a dependency of the
    // layout below, which would otherwise be computed again on every render.
    const nameOf = useCallback(
        ({ schema, name }: ObjectName): string => (manySchemas && schema !== "" ? `${schema}.${name}` : name),
        [manySchemas],
    );
    const nameAt = (object: number): string => nameOf(objects[object]!);
    // First the neighbourhood is cut out of the graph, then it is placed. Neither depends on the
    // choice, so choosing another object doesn't compute them again.
    const shown = useMemo(() => around(graph, centre, steps), [graph, centre, steps]);
    const placed = useMemo(() => layOutNeighbours(shown, objects, nameOf), [shown, objects, nameOf]);
    // The choice can lie outside the shown neighbourhood, for example after the number of steps
    // was lowered from 3 to 1. The panel and the picture then fall back to the centre.
    const chosen = choice && shown.neighbours.some(({ object }) => object === choice.object) ? choice.object : centre;
    const object = objects[chosen]!;
    const place = { connection, database };

    // Builds the actions for any object of the graph, used by the menus for the object under them
    // and by the panel for the chosen one. The move starts from the state of this render, so the
    // present centre becomes the latest entry in the way back.
    const actionsOf = (of: number): Action[] => {
        const other = objects[of]!;
        return [
            {
                label: "Show at the centre",
                icon: "dependencies",
                shortcut: shownKeys("Enter"),
                isEnabled: of !== centre,
                run: () => moveTo(id, state, other),
            },
            { label: "Show its rows", icon: "table", isEnabled: hasRows(other.kind), run: () => openTableTab(place, other) },
            { label: "Show its text", icon: "script", isEnabled: hasText(other.kind), run: () => void openDefinition(place, other) },
        ];
    };
    // Splits each action in two: the menu gets what to run, and the entry gets the rest for
    // drawing. The icon's name is wrapped in a component, since the entry expects a component
    // there.
    const menuOf = (of: number): MenuEntries =>
        actionsOf(of).map(({ icon, run, ...item }) => ({
            run,
            draw: (click) => <DependencyMenuItem item={{ ...item, icon: () => <Icon name={icon} /> }} onClick={click} />,
        }));

    // Objects in a circle with the centre are included, because they are placed on this side with
    // a positive step.
    const needing = shown.neighbours.filter(({ step }) => step > 0);
    // In Oracle, programs of other schemas often use a table, but aren't read.
    const within = connection.engine === "oracle" ? " in this schema" : "";
    const circles = needing.filter(({ isCircle }) => isCircle).map(({ object }) => nameAt(object));
    // A circle counts on both sides, as the centre needs those objects as well. With the steps 1,
    // 1 in a circle and -1, two objects need the centre, and the centre needs two.
    const ownNeeds = shown.neighbours.filter(({ step, isCircle }) => step < 0 || isCircle).length;
    // Looks for a direct dependency between the chosen object and the centre in either direction.
    // The panel gives the reason only if the chosen object is the one that needs the other, as in
    // "view, reads product". Without such a dependency it shows just the kind.
    const because = shown.dependencies.find(({ from, to }) => (from === chosen && to === centre) || (from === centre && to === chosen));
    return (
        <>
            <h1 className="sentence selectable">
                {needing.length === 0
                    ? `Nothing${within} needs ${nameAt(centre)}.`
                    : `${counted(needing.length, "object")}${within} ${needing.length === 1 ? "needs" : "need"} ${nameAt(centre)}.`}
                <small className="muted">
                    {ownNeeds === 0 ? "It needs nothing itself." : `It needs ${ownNeeds.toLocaleString("en")} itself.`}
                    {circles.length > 0 && ` ${nameAt(centre)} and ${circles.slice(0, 3).join(", ")} need each other.`}
                </small>
            </h1>
            <div data-region="content" ref={content}>
                {view === "picture" ? (
                    <Graph
                        label={`What ${nameAt(centre)} needs, and what needs it`}
                        graph={placed}
                        chosen={String(chosen)}
                        choose={(next) => choose(Number(next))}
                        open={(next) => moveTo(id, state, objects[Number(next)]!)}
                        draw={drawObject}
                        menu={(of) => menuOf(Number(of))}
                        more={placed.heads.map(({ x, text }) => (
                            <text key={text} className="dependency-head" x={x} y="18">
                                {text}
                            </text>
                        ))}
                    />
                ) : (
                    <DependencyList
                        graph={graph}
                        centre={centre}
                        steps={steps}
                        nameOf={nameAt}
                        chosen={choice ?? { object: centre }}
                        choose={choose}
                        open={(next) => moveTo(id, state, objects[next]!)}
                        offer={(event: MouseEvent, of) => openMenu(event, menuOf(of))}
                    />
                )}
            </div>
            <section ref={keepFree} className="panel" data-region="panel" aria-label="The chosen object">
                <div className="panel-head">
                    <h2>{nameOf(object)}</h2>
                    <small>
                        {object.kind}
                        {because?.from === chosen && `, ${because.because.toLowerCase()}${because.namesIt ? ` ${nameAt(because.to)}` : ""}`}
                    </small>
                    <span className="push" />
                    {actionsOf(chosen).map(
                        ({ label, isEnabled, run }) =>
                            isEnabled && (
                                <button key={label} type="button" className="plain-button" onClick={run}>
                                    {label}
                                </button>
                            ),
                    )}
                    {hasRows(object.kind) && (
                        <MenuButton
                            align="end"
                            entries={() =>
                                scriptEntries(
                                    connection.engine,
                                    {
                                        connection: connection.id,
                                        ...(database !== undefined && { database }),
                                        schema: object.schema,
                                        name: object.name,
                                    },
                                    object.kind === "table",
                                )
                            }
                        >
                            <button type="button" className="plain-button">
                                Script
                            </button>
                        </MenuButton>
                    )}
                </div>
            </section>
            <footer className="script-status">
                <span>
                    {shown.total > shown.neighbours.length
                        ? `The nearest ${mostShown} of ${counted(shown.total - 1, "object")}`
                        : counted(shown.total, "object")}{" "}
                    within {counted(steps, "step")}
                </span>
                <span className="status-position">
                    {outdated !== undefined && <span className="failed">The refresh failed: {outdated} </span>}
                    Read at {changeText(graph.at)}
                </span>
            </footer>
        </>
    );
}

export default function DependencyViewerTab(props: TabProps<DependencyState>): ReactNode {
    const { state, setState } = props;
    const connection = useConnection(state.connection);
    // While the first read is running, the graph and the failure are both undefined. No problem is
    // found then, and the page shows the waiting ring.
    const { graph, failure, outdated } = useDependencies(state.connection, state.database);
    // Radio buttons with the same name exclude each other. An own name for each tab keeps the view
    // of one tab from unchecking that of another.
    const group = useId();
    // This key also identifies the content for React. Another centre therefore discards the old
    // choice and moves the focus, while a refresh around the same object keeps the choice.
    const key = objectKey(state.object);
    // It is -1 both without a graph and when the graph doesn't hold the object, so the check below
    // also asks whether there is a graph before it says that the object is gone.
    const centre = useMemo(() => graph?.objects.findIndex((object) => objectKey(object) === key) ?? -1, [graph, key]);
    // The order matters: a missing connection explains everything else, and a failed read comes
    // before the question whether the object still exists.
    const problem = connection
        ? (failure ?? (graph && centre < 0 ? `${state.object.name} no longer exists, or your login may not see it.` : undefined))
        : "This tab's connection is gone.";
    return (
        <div className="dependencies-page">
            <div className="bar" data-region="bar">
                {connection && <ConnectionLabel connection={connection} database={state.database} />}
                {state.before.length > 0 && <CommandButton command="dependencyBack" icon="back" />}
                <b>{state.object.name}</b>
                <div className="segments" role="radiogroup" aria-label="View">
                    {(["picture", "list"] as const).map((view) => (
                        <label key={view}>
                            <input type="radio" name={group} checked={view === state.view} onChange={() => setState({ ...state, view })} />
                            {view === "picture" ? "Picture" : "List"}
                        </label>
                    ))}
                </div>
                <span className="push" />
                <label className="check">
                    Steps{" "}
                    <select
                        className="field"
                        value={state.steps}
                        onChange={({ target }) => setState({ ...state, steps: Number(target.value) })}
                    >
                        {[1, 2, 3, 4].map((steps) => (
                            <option key={steps}>{steps}</option>
                        ))}
                    </select>
                </label>
            </div>
            {problem !== undefined ? (
                <FailedNotice why={problem} />
            ) : graph && connection ? (
                <Content key={key} {...props} connection={connection} graph={graph} centre={centre} outdated={outdated} />
            ) : (
                <p className="opening muted" role="status">
                    <Ring /> Reading the database's structure
                </p>
            )}
        </div>
    );
}
