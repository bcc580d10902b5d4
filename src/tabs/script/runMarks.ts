import type { Place } from "../../../backend/sessions/engineSession.ts";
import type { Entry } from "../../../backend/sessions/requests.ts";
import { openModelOf } from "../../editor/scriptModels.ts";
import { goToPart } from "../../editor/shownScripts.ts";
import { followPart, type Part, type Stretch } from "../../editor/stretches.ts";
import { isRunning, sessionOf, useSessionStore, type Session } from "../../sessions/sessionStore.ts";
import { onTabClosed, useWorkspaceStore } from "../../stores/workspaceStore.ts";

/** A run as the script shows it. Each statement has its current place, however the script has changed since. */
interface ShownRun {
    number: number;
    stretches: Stretch[];
    /** Maps a place in a statement's text to its place in the script as it was sent, counted from the statement's start. */
    placeOf: ((statement: number, place: number) => number) | undefined;
    running?: { statement: number; since: number };
    /** The statements that are already marked as failed. */
    failed: Set<number>;
}

const RUNS_KEY = "pelquin-shown-runs";

const runs = new Map<string, ShownRun>();

function forget(tabId: string): void {
    for (const stretch of runs.get(tabId)?.stretches ?? []) {
        if (stretch.mark?.kind === "failed") {
            stretch.mark.at?.release();
        }
        stretch.release();
    }
    runs.delete(tabId);
}
onTabClosed(({ id }) => forget(id));

type Failure = Entry & { kind: "message" };

function markFailure(tabId: string, run: ShownRun, { statement, text, place }: Failure): void {
    const stretch = run.failed.has(statement) ? undefined : run.stretches[statement];
    const part = stretch?.part();
    if (!stretch || !part) {
        return;
    }
    run.failed.add(statement);
    const placeOf = run.placeOf ?? ((_, at: number) => at);
    const at =
        place && followPart(tabId, { start: part.start + placeOf(statement, place.from), end: part.start + placeOf(statement, place.to) });
    stretch.setMark({ kind: "failed", message: text, at });
}

const isFailure = (entry: Entry): entry is Failure => entry.kind === "message" && entry.severity === "error";

function update(tabId: string, run: ShownRun, { state, entries }: Session): void {
    if (state.run && state.run.number !== run.number) {
        forget(tabId);
        return;
    }
    const statement = state.run && isRunning(state) ? state.run.statement : undefined;
    if (statement !== run.running?.statement) {
        const before = run.running && run.stretches[run.running.statement];
        if (before?.mark?.kind === "running") {
            before.setMark(undefined);
        }
        run.running = statement === undefined ? undefined : { statement, since: Date.now() };
        if (run.running) {
            run.stretches[run.running.statement]?.setMark({ kind: "running", since: run.running.since });
        }
    }
    entries.filter(isFailure).forEach((failure) => markFailure(tabId, run, failure));
}

useSessionStore.subscribe(({ sessions }, before) => {
    for (const [tabId, run] of runs) {
        const session = sessions.get(tabId);
        if (session && session !== before.sessions.get(tabId)) {
            update(tabId, run, session);
        }
    }
});

/** Shows the state of each statement in the script from now on. */
export function showRun(tabId: string, run: Pick<ShownRun, "number" | "stretches" | "placeOf">): void {
    forget(tabId);
    if (!useWorkspaceStore.getState().getTab(tabId)) {
        // The tab was closed while the run was starting.
        run.stretches.forEach((stretch) => stretch.release());
        return;
    }
    const shown: ShownRun = { ...run, failed: new Set() };
    runs.set(tabId, shown);
    update(tabId, shown, sessionOf(tabId));
}

/** Where a statement of the last run, or a part of it, is in the script now. Undefined if the statement has been deleted. */
function partOf(tabId: string, statement: number, place?: Place): Part | undefined {
    const run = runs.get(tabId);
    const part = run?.stretches[statement]?.part();
    const at = (offset: number): number => Math.min(part!.end, part!.start + (run!.placeOf?.(statement, offset) ?? offset));
    return part && place ? { start: at(place.from), end: at(place.to) } : part;
}

/** Returns the line in which a statement of the last run starts now, or the place of an error in it. */
export function lineOf(tabId: string, statement: number, place?: Place): number | undefined {
    const part = partOf(tabId, statement, place);
    return part && openModelOf(tabId)?.getPositionAt(part.start).lineNumber;
}

export function goToStatement(tabId: string, statement: number, place?: Place): void {
    const part = partOf(tabId, statement, place);
    if (part) {
        goToPart(tabId, part.start, part.end);
    }
}

// After a reload, the window finds the running query and the places of its statements here.
type Saved = [tabId: string, number: number, parts: (Part | null)[]][];

addEventListener("pagehide", () => {
    const saved: Saved = [...runs].map(([tabId, { number, stretches }]) => [
        tabId,
        number,
        stretches.map((stretch) => stretch.part() ?? null),
    ]);
    sessionStorage.setItem(RUNS_KEY, JSON.stringify(saved));
});

for (const [tabId, number, parts] of JSON.parse(sessionStorage.getItem(RUNS_KEY) ?? "[]") as Saved) {
    showRun(tabId, { number, stretches: parts.map((part) => followPart(tabId, part ?? { start: 0, end: 0 })), placeOf: undefined });
}
