import { memo, useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode, type RefObject } from "react";
import type { Place as Part } from "../../backend/sessions/engineSession.ts";
import type { Entry, SessionState } from "../../backend/sessions/requests.ts";
import type { GridModel } from "../grid/gridModel.ts";
import { useGrid } from "../grid/useGrid.ts";
import { GridWithMap, MapButton, MapStatus } from "../map/GridWithMap.tsx";
import { useMap } from "../map/useMap.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton } from "../pieces/menus.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { tell } from "../pieces/toasts.tsx";
import { PlanEntry } from "../plan/PlanEntry.tsx";
import { isRunning, useSession } from "../sessions/sessionStore.ts";
import { exportEntries } from "./exportResult.ts";
import { resultModel, type ResultEntry } from "./resultModels.ts";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import { focusContent } from "../workspace/focus.ts";
import { keysOf } from "../workspace/keys.ts";
import "./results.css";

/** The positions of a run's statements in their script. `part` is the part of the statement that an error is about. */
export interface Places {
    /** Undefined if the statement's text has been removed. */
    lineOf: (statement: number, part?: Part) => number | undefined;
    goTo: (statement: number, part?: Part) => void;
}

interface ResultProps extends Places {
    entry: ResultEntry;
    /** Whether the result fills the complete area. Otherwise it is as high as its rows, up to a third of the area. */
    isAlone: boolean;
    /** The name for exported files. */
    name: string;
    /** Shows only the result with this id, or all of them again. Undefined if the result fills the area anyway. */
    enlarge?: (id: string | undefined) => void;
}

function Place({ statement, part, lineOf, goTo }: Places & { statement: number; part?: Part | undefined }): ReactNode {
    const line = lineOf(statement, part);
    return (
        <button type="button" className="entry-place" tabIndex={-1} disabled={line === undefined} onClick={() => goTo(statement, part)}>
            {line !== undefined && `Line ${line}`}
        </button>
    );
}

function Rows({ entry, isNear }: Pick<ResultProps, "entry"> & { isNear: boolean }): ReactNode {
    const { isOpen } = useMap(resultModel(entry));
    return (
        <div
            className="result-rows"
            data-focus={isNear || undefined}
            data-filters={resultModel(entry).showsFilters || undefined}
            data-map={isOpen || undefined}
            style={{ "--rows": Math.max(1, entry.rows) } as object}
        >
            {isNear && <GridWithMap model={resultModel(entry)} label={`Result with ${counted(entry.rows)}`} />}
        </div>
    );
}

const isFiltered = ({ filters }: GridModel): boolean => filters.size > 0;

// A script may produce hundreds of results, and each of them reports its progress. All properties must stay the same while it does.
const Result = memo(function Result({ entry, isAlone, name, enlarge, ...places }: ResultProps): ReactNode {
    const { id, rows, state, ms, columns, statement } = entry;
    const model = resultModel(entry);
    useGrid(model);
    const section = useRef<HTMLElement>(null);
    // A script may produce thousands of results. Those far from the visible area have no rows and no buttons.
    const [isNear, setNear] = useState(isAlone);
    useEffect(() => {
        const observer = new IntersectionObserver((seen) => setNear(seen.at(-1)!.isIntersecting), { rootMargin: "400px" });
        observer.observe(section.current!);
        return () => observer.disconnect();
    }, []);
    return (
        <section className="result" data-alone={isAlone || undefined} aria-label={`Result with ${counted(rows)}`} ref={section}>
            <header
                className="result-head"
                onMouseDown={(event) => {
                    // A click here leaves the keyboard in the rows, or moves it there. An opening menu takes the focus itself.
                    event.preventDefault();
                    if (!(event.target as Element).closest("[aria-haspopup]")) {
                        section.current!.querySelector<HTMLElement>(".grid")?.focus({ preventScroll: true });
                    }
                }}
            >
                <Place statement={statement} {...places} />
                <h3>{isFiltered(model) ? `${model.rowCount.toLocaleString("en")} of ${counted(rows)}` : counted(rows)}</h3>
                <small>
                    {state === "arriving" ? "and more are arriving" : shownDuration(ms)}
                    {state === "cut off" && ", and there may be more"}
                </small>
                <span className="push" />
                {isNear && (
                    <>
                        <MapStatus model={model} />
                        <MapButton model={model} />
                        {columns.length > 0 && (
                            <IconButton
                                icon="filter"
                                label="Filter the rows"
                                pressed={model.showsFilters}
                                onClick={() => {
                                    model.showsFilters = !model.showsFilters;
                                    model.changed();
                                    // The grid is drawn in the next frame.
                                    requestAnimationFrame(() =>
                                        section.current?.querySelector<HTMLElement>(".grid-filters:not([hidden]) input")?.focus(),
                                    );
                                }}
                            />
                        )}
                        {columns.length > 0 && (
                            <MenuButton entries={() => exportEntries((write) => write(entry), name)} align="end">
                                <IconButton
                                    icon="export"
                                    label={isFiltered(model) ? "Export all matching rows" : "Export all rows"}
                                    disabled={state === "arriving"}
                                />
                            </MenuButton>
                        )}
                        {enlarge && (
                            <IconButton
                                icon={isAlone ? "smaller" : "larger"}
                                label={isAlone ? "Show all results (F11)" : "Show only this result (F11)"}
                                onClick={() => enlarge(isAlone ? undefined : id)}
                            />
                        )}
                    </>
                )}
            </header>
            {/* The rows of a failed statement may only be missing. An empty grid would say that there are none. */}
            {columns.length > 0 && (rows > 0 || state !== "cut off") && <Rows entry={entry} isNear={isNear} />}
        </section>
    );
});

/** The keyword of the statement, if it begins with one. */
const doneText = (keyword: string | undefined): string => (/^[A-Z]+$/.test(keyword ?? "") ? `${keyword} done` : "Done");

const severityIcons = { error: "failed", warning: "warning", info: undefined } as const;

/** In UTF-16 units. Browsers need seconds to lay out longer texts. */
const longestMessage = 200_000;

/** Messages written by a program can have any length. */
function MessageText({ text }: { text: string }): ReactNode {
    const more = text.length - longestMessage;
    const copy = async (): Promise<void> => {
        await navigator.clipboard.writeText(text);
        tell("The complete message has been copied.");
    };
    return more <= 0 ? (
        text
    ) : (
        <>
            {text.slice(0, longestMessage)}…{" "}
            <small>
                {more.toLocaleString("en")} more characters.{" "}
                <button type="button" className="link" onClick={() => void copy()}>
                    Copy all
                </button>
            </small>
        </>
    );
}

const Told = memo(function Told({ entry, ...places }: Places & { entry: Exclude<Entry, ResultEntry> }): ReactNode {
    if (entry.kind === "message") {
        const { severity, text, code, detail, place } = entry;
        const icon = severityIcons[severity];
        return (
            <div className="message" data-severity={severity}>
                <Place statement={entry.statement} part={place} {...places} />
                {icon && <Icon name={icon} label={severity === "error" ? "Failed" : "Warning"} />}
                <div>
                    <MessageText text={text} />
                    {code && <small> {code}</small>}
                    {detail && <span className="message-detail">{detail}</span>}
                </div>
            </div>
        );
    }
    return (
        <div className="message">
            <Place statement={entry.statement} {...places} />
            <div>
                {entry.kind === "changed" ? `${counted(entry.rows)} changed` : doneText(entry.keyword)}{" "}
                <small>{shownDuration(entry.ms)}</small>
            </div>
        </div>
    );
});

function Running({ started, statement, ...places }: Places & { started: number; statement: number }): ReactNode {
    const [now, setNow] = useState(() => Date.now());
    useEffect(() => {
        const timer = setInterval(() => setNow(Date.now()), 1000);
        return () => clearInterval(timer);
    }, []);
    // Shorter runs end before anyone could read this.
    return (
        now - started > 500 && (
            <div className="message" role="status">
                <Place statement={statement} {...places} />
                <Ring />
                <div>Running for {shownDuration(Math.floor((now - started) / 1000) * 1000)}</div>
            </div>
        )
    );
}

/** The statements that the run didn't reach. */
function NotRun({ first, count, ...places }: Places & { first: number; count: number }): ReactNode {
    return (
        <div className="message not-run">
            <Place statement={first} {...places} />
            <div>{count === 1 ? "This statement did not run." : `${count.toLocaleString("en")} statements from here on did not run.`}</div>
        </div>
    );
}

/** Scrolls to a failure, however much the run has done before it, unless the user has scrolled. */
function useSeenFailure(run: SessionState["run"]): RefObject<HTMLDivElement | null> {
    const area = useRef<HTMLDivElement>(null);
    const failed = run?.failed ? run.number : undefined;
    useEffect(() => {
        const { current } = area;
        if (failed === undefined || !current) {
            return undefined;
        }
        // The tab may be hidden at first.
        const observer = new IntersectionObserver((seen) => {
            if (seen.at(-1)!.isIntersecting) {
                observer.disconnect();
                if (current.scrollTop === 0) {
                    (current.querySelector(".not-run") ?? current.querySelector('[data-severity="error"]'))?.scrollIntoView({
                        block: "nearest",
                    });
                }
            }
        });
        observer.observe(current);
        return () => observer.disconnect();
    }, [failed]);
    return area;
}

const Plan = memo(function Plan({
    entry,
    owner,
    name,
    ...places
}: Places & { entry: ResultEntry; owner: string; name: string }): ReactNode {
    return (
        <PlanEntry entry={entry} owner={owner} name={name} line={places.lineOf(entry.statement)}>
            <Place statement={entry.statement} {...places} />
        </PlanEntry>
    );
});

const isPlan = ({ columns }: ResultEntry): boolean => columns[0]?.type === "plan";

/** After a click on a message, keys scroll the log or select its texts. The browser does the scrolling. Letters are meant for the script. */
function pressInLog(event: KeyboardEvent<HTMLElement>): void {
    const { key, altKey, nativeEvent, currentTarget } = event;
    const pressed = keysOf(nativeEvent);
    if (pressed === "Ctrl+A") {
        event.preventDefault();
        getSelection()!.selectAllChildren(currentTarget);
    } else if (key.length === 1 && key !== " " && !altKey && !pressed.startsWith("Ctrl")) {
        focusContent();
    }
}

/** The output of a session's run as a log, with results and messages in their order. */
export function Results({ owner, name, ...places }: Places & { owner: string; name: string }): ReactNode {
    const entries = useSession(owner, (session) => session.entries);
    const state = useSession(owner, (session) => session.state);
    const [large, setLarge] = useState<string>();
    const results = entries.filter((entry) => entry.kind === "result" && !isPlan(entry)) as ResultEntry[];
    const alone = results.find(({ id }) => id === large) ?? (results.length === 1 ? results[0] : undefined);
    const isLarge = large !== undefined && alone?.id === large;
    const { run } = state;
    const area = useSeenFailure(run);
    // When the other results appear again, scrolls back to this one.
    useLayoutEffect(() => {
        area.current!.querySelector(".result:focus-within")?.scrollIntoView({ block: "nearest" });
    }, [area, isLarge]);
    const notRun = run?.failed ? run.statements - run.statement - 1 : 0;
    return (
        <div
            className="results"
            ref={area}
            data-region="panel"
            role="region"
            aria-label="Results"
            tabIndex={-1}
            onKeyDown={(event) => {
                if (event.target === event.currentTarget) {
                    pressInLog(event);
                }
                if (event.key === "F11" && results.length > 1) {
                    const within = (event.target as Element).closest(".result");
                    const at = [...event.currentTarget.querySelectorAll(".result")].indexOf(within!);
                    setLarge(isLarge ? undefined : results[Math.max(0, at)]!.id);
                }
            }}
        >
            {/* An enlarged result stays the same component, so that it keeps the focus. */}
            {(isLarge ? [alone!] : entries).map((entry, at) =>
                entry.kind === "result" && isPlan(entry) ? (
                    <Plan key={entry.id} entry={entry} owner={owner} name={name} {...places} />
                ) : entry.kind === "result" ? (
                    <Result
                        key={entry.id}
                        entry={entry}
                        name={name}
                        isAlone={alone === entry}
                        enlarge={results.length > 1 ? setLarge : undefined}
                        {...places}
                    />
                ) : (
                    <Told key={at} entry={entry} {...places} />
                ),
            )}
            {notRun > 0 && !isLarge && <NotRun first={run!.statement + 1} count={notRun} {...places} />}
            {run && isRunning(state) && <Running key={run.statement} started={run.started} statement={run.statement} {...places} />}
        </div>
    );
}
