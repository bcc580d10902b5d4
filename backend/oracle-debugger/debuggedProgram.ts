/*
 * Drives a stored program over the Java debug protocol and describes it in units, lines and call
 * stacks. Event sets arrive in `take`, which notes new classes, places breakpoints in them, and
 * decides through `reasonOf` whether the program stays stopped or resumes. User actions share one
 * queue with these events, since both change the same breakpoints, frames and current step.
 * `place` rebuilds the breakpoint requests whenever the wished list, the one-time stop or a
 * relevant class changes. A stop has a number, and variables are read or changed only with the
 * number of the current stop.
 */
import { createTurns } from "../../desktop/turns.ts";
import { readCondition } from "./breakpointCondition.ts";
import { resolveBreakpointLine } from "./breakpointLineResolver.ts";
import type { DebugFrame, DebugProgress, DebugVariable, Step, VariablePlace } from "./ipcTypesRuntime.ts";
import type { Breakpoint, DebugStart, UnitName } from "./ipcTypesSession.ts";
import { eventRequests, methods, program, referenceType, threads } from "./jdwp/commands.ts";
import { eventKinds, type EventSet, type Modifier } from "./jdwp/events.ts";
import { JdwpError, type JdwpConnection } from "./jdwp/jdwpConnection.ts";
import type { Location } from "./jdwp/packetForms.ts";
import { createProgramValues, type FramePlace } from "./programValues.ts";

/** The classes of stored programs. All others belong to the Java machine that runs them. */
const ownClasses = "$Oracle.*";
/** An event stops the complete program. */
const suspendsAll = 2;
const depths = { into: 0, over: 1, out: 2 };
const byLine = 1;

interface Stoppable {
    line: number;
    routine: string;
    location: Location;
}

interface LoadedClass {
    type: bigint;
    kind: number;
    signature: string;
    unit: UnitName;
    /**
     * Read on first use and kept as a promise, so that stack frames and breakpoints asking at the
     * same time share one set of requests.
     */
    lines?: Promise<Stoppable[]>;
}

type Stop = Pick<DebugProgress, "stops" | "callStack" | "variables" | "condition" | "problem">;

interface Told {
    stopped: (stop: Stop) => void;
    running: () => void;
    /** Called with the actual lines of breakpoints. */
    placed: (lines: Record<number, number | null>) => void;
    /** Called when it is no longer known where the program is. */
    failed: (error: Error) => void;
}

type Begin = Pick<DebugStart, "breakpoints" | "unit" | "routine">;

/** A stored program as a debugger needs it, with units and lines instead of classes and code positions. */
export interface DebuggedProgram {
    go(step: Step): Promise<void>;
    setBreakpoints(breakpoints: Breakpoint[]): Promise<void>;
    variables(stop: number, frame: number): Promise<DebugVariable[]>;
    parts(stop: number, parts: NonNullable<DebugVariable["parts"]>, from: number): Promise<DebugVariable[]>;
    change(stop: number, frame: number, place: VariablePlace, text: string): Promise<void>;
}

/** The name of a unit's class consists of its kind, its owner and its name, in this order. */
function unitOf(signature: string): UnitName {
    // For example, a signature that ends in /LEDGER/BOOKING; loses its first L and its semicolon,
    // and its last two parts become the owner LEDGER and the name BOOKING.
    const parts = signature.replace(/^L|;$/g, "").split(/[/.]/);
    return { owner: parts.at(-2) ?? "", name: parts.at(-1)! };
}
const isSame = (one: UnitName, other: UnitName): boolean => one.owner === other.owner && one.name === other.name;

export async function createDebuggedProgram(jdwp: JdwpConnection, begin: Begin, told: Told): Promise<DebuggedProgram> {
    const values = createProgramValues(jdwp);
    /** Events of the program and actions of the user are handled one after the other. */
    const turns = createTurns();
    // A single key puts everything into the same queue. A user's action thus can't run between the
    // awaits of `take`, where frames and requests are half updated.
    const inTurn = <Result>(work: () => Promise<Result>): Promise<Result> => turns.take("", work);
    const classes = new Map<bigint, LoadedClass>();
    let { breakpoints } = begin;
    /** The program's breakpoints by request number. Undefined for a stop that the user hasn't set. */
    const placed = new Map<number, Breakpoint | undefined>();
    /** The requests of breakpoints that the program still has. */
    const standing: number[] = [];
    /** A place where the program stops only once, such as the cursor's line. */
    let passing: { unit: UnitName; line?: number; routine?: string } | undefined;
    let stepping: number | undefined;
    let frames: FramePlace[] | undefined;
    let stops = 0;

    const want = async (kind: "breakpoint" | "step" | "classPrepare", ...modifiers: Modifier[]): Promise<number> =>
        (await jdwp.ask(eventRequests.set, { kind: eventKinds[kind], suspends: suspendsAll, modifiers })).request;

    async function readLines({ type, kind }: LoadedClass): Promise<Stoppable[]> {
        const { methods: routines } = await jdwp.ask(referenceType.methods, { type });
        const tables = routines.map(async ({ method, name }) => {
            try {
                const { lines } = await jdwp.ask(methods.lineTable, { type, method });
                return lines.map(({ line, index }): Stoppable => ({ line, routine: name, location: { kind, type, method, index } }));
            } catch (error) {
                // The program was compiled without line numbers.
                if (error instanceof JdwpError) {
                    return [];
                }
                throw error;
            }
        });
        return (await Promise.all(tables)).flat();
    }
    const linesOf = (loaded: LoadedClass): Promise<Stoppable[]> => (loaded.lines ??= readLines(loaded));

    /** A package has two classes. The visible lines are those of its body. */
    async function unitLines(unit: UnitName): Promise<Stoppable[]> {
        const own = [...classes.values()].filter((loaded) => isSame(loaded.unit, unit));
        const bodies = own.filter(({ signature }) => /body/i.test(signature));
        return (await Promise.all((bodies.length > 0 ? bodies : own).map(linesOf))).flat();
    }

    /** Sets a breakpoint at the start of the line, in each routine that contains part of it. */
    async function stopAt(lines: Stoppable[], line: number, breakpoint?: Breakpoint): Promise<void> {
        const first = new Map<bigint, Location>();
        for (const { location, line: own } of lines) {
            const known = first.get(location.method);
            if (own === line && (!known || location.index < known.index)) {
                first.set(location.method, location);
            }
        }
        for (const location of first.values()) {
            const request = await want("breakpoint", { only: "location", location });
            placed.set(request, breakpoint);
            standing.push(request);
        }
    }

    async function place(): Promise<void> {
        // A breakpoint that has just been reached is reported with its previous request.
        for (const [request, breakpoint] of placed) {
            // The same id means the same breakpoint, so a late event of the old request is judged
            // by the new condition. A disabled or missing breakpoint loses its entry, and its late
            // event no longer counts as a stop.
            const kept = breakpoints.find(({ id, enabled }) => enabled && id === breakpoint?.id);
            if (kept) {
                placed.set(request, kept);
            } else if (breakpoint || !passing) {
                // One-time stops have no breakpoint and stay known as long as `passing` is set.
                // Deleting the current entry of a Map during its iteration doesn't disturb the
                // loop.
                placed.delete(request);
            }
        }
        const former = [...standing];
        const found: Record<number, number | null> = {};
        for (const breakpoint of breakpoints) {
            const lines = await unitLines(breakpoint.unit);
            // A unit whose class isn't loaded is left out of `found`. It gets its turn when `take`
            // sees the class and calls this again.
            if (lines.length > 0) {
                const line = resolveBreakpointLine(
                    breakpoint.line,
                    lines.map((one) => one.line),
                );
                // Disabled breakpoints are also reported at their actual line, but get no request.
                // Null means that no line at or after the wished one can stop.
                found[breakpoint.id] = line ?? null;
                if (breakpoint.enabled && line !== undefined) {
                    await stopAt(lines, line, breakpoint);
                }
            }
        }
        if (passing) {
            const lines = await unitLines(passing.unit);
            const { routine, line = 0 } = passing;
            const inRoutine = lines.filter((one) => one.routine.toUpperCase() === routine?.toUpperCase());
            const wished = resolveBreakpointLine(
                line,
                (inRoutine.length > 0 ? inRoutine : lines).map((one) => one.line),
            );
            if (wished !== undefined) {
                await stopAt(lines, wished);
            }
        }
        // Old requests are cleared last. Otherwise, a running program could pass a breakpoint while it is missing for a moment.
        await Promise.all(former.map((request) => jdwp.ask(eventRequests.clear, { kind: eventKinds.breakpoint, request })));
        // The new requests were appended, so removing the first `former.length` entries leaves
        // exactly these.
        standing.splice(0, former.length);
        told.placed(found);
    }

    async function readFrames(thread: bigint): Promise<DebugFrame[]> {
        const { frames: read } = await jdwp.ask(threads.frames, { thread, from: 0, count: -1 });
        frames = read.map(({ frame, location }) => ({ thread, frame, location }));
        return Promise.all(
            read.map(async ({ location: { type, method, index } }, frameNumber): Promise<DebugFrame> => {
                const loaded = classes.get(type) ?? note({ type, kind: 1, ...(await jdwp.ask(referenceType.signature, { type })) });
                const own = (await linesOf(loaded)).filter(({ location }) => location.method === method && location.index <= index);
                const at = own.reduce<Stoppable | undefined>(
                    (last, one) => (last && last.location.index > one.location.index ? last : one),
                    undefined,
                );
                const { unit } = loaded;
                // The outermost frame is the call that started the program. It gets no unit, by
                // which `take` recognizes it, unless it is the debugged unit itself.
                const isCall = frameNumber === read.length - 1 && !isSame(unit, begin.unit);
                const routine = at?.routine ?? "";
                return {
                    frameNumber,
                    programName:
                        routine === "" || routine.toUpperCase() === unit.name ? unit.name : `${unit.name}.${routine.toUpperCase()}`,
                    programOwner: unit.owner,
                    lineNumber: at?.line ?? 0,
                    ...(!isCall && { unit }),
                };
            }),
        );
    }

    function note({ type, kind, signature }: Pick<LoadedClass, "type" | "kind" | "signature">): LoadedClass {
        const loaded: LoadedClass = { type, kind, signature, unit: unitOf(signature) };
        classes.set(type, loaded);
        return loaded;
    }

    async function resume(): Promise<void> {
        // Dropped before the program runs, because frame ids don't survive a resume.
        frames = undefined;
        await jdwp.ask(program.resume, {});
    }

    async function endStep(): Promise<void> {
        if (stepping !== undefined) {
            await jdwp.ask(eventRequests.clear, { kind: eventKinds.step, request: stepping });
            stepping = undefined;
        }
    }

    /** The reason why the program stays stopped, if there is one. */
    async function reasonOf({ events }: EventSet): Promise<Pick<Stop, "condition" | "problem"> | undefined> {
        // One set can hold a step and a breakpoint at the same place. The loop goes on after a
        // plain stop, so that a condition that is met is still reported.
        let isStop = false;
        for (const event of events) {
            if (event.is === "step") {
                isStop = true;
            }
            if (event.is === "breakpoint" && placed.has(event.request)) {
                const condition = placed.get(event.request)?.condition;
                if (condition === undefined) {
                    isStop = true;
                    continue;
                }
                try {
                    // Parsing is inside the `try` too, so a malformed condition stops the program
                    // just like a variable that can't be found. False and null both let it
                    // continue.
                    if (await readCondition(condition)((path) => values.valueOf(frames![0]!, path))) {
                        return { condition };
                    }
                } catch (error) {
                    return { problem: `Stopped because "${condition}" can't be evaluated. ${(error as Error).message}` };
                }
            }
        }
        return isStop ? {} : undefined;
    }

    async function take(set: EventSet): Promise<void> {
        let hasNew = false;
        for (const event of set.events) {
            if (event.is === "classPrepare") {
                const { unit } = note(event);
                hasNew ||= [...breakpoints.map((one) => one.unit), ...(passing ? [passing.unit] : [])].some((one) => isSame(one, unit));
            }
        }
        if (hasNew) {
            // The program is still suspended by the event, so the breakpoints exist before code of
            // the new class runs.
            await place();
        }
        const at = set.events.find((event) => event.is === "breakpoint" || event.is === "step");
        if (at) {
            const callStack = await readFrames(at.thread);
            // The call itself has nothing to show.
            const isInCall = !callStack[0]?.unit;
            const reason = isInCall ? undefined : await reasonOf(set);
            if (isInCall || reason) {
                // A step that returns to the call ends here, and the program runs on. A breakpoint
                // with an unmet condition leaves the step active, so stepping over a call isn't
                // cut short by it.
                await endStep();
            }
            if (reason) {
                if (passing) {
                    // Emptied first, since `place` would otherwise set the one-time stop again. It
                    // ends with any reported stop, even one at another place.
                    passing = undefined;
                    await place();
                }
                const variables = await values.variables(frames![0]!);
                told.stopped({ stops: ++stops, callStack, variables, ...reason });
                return;
            }
        }
        if (set.suspends > 0) {
            await resume();
        }
    }

    /** The places of variables are only valid for one stop. At the next one, they may belong to other variables. */
    function frameAt(stop: number, number: number): FramePlace {
        const frame = stop === stops ? frames?.[number] : undefined;
        if (!frame) {
            throw new Error("The program has continued. Its variables can be seen when it stops.");
        }
        return frame;
    }

    if (!breakpoints.some(({ enabled }) => enabled)) {
        passing = { unit: begin.unit, routine: begin.routine };
    }
    // Requested before the list of classes is read. A class that loads in between then still
    // causes an event, where the other order could miss it.
    await want("classPrepare", { only: "classMatch", pattern: ownClasses });
    for (const loaded of (await jdwp.ask(program.allClasses, {})).classes) {
        if (loaded.signature.startsWith("L$Oracle")) {
            note(loaded);
        }
    }
    await place();
    // Listening begins after the first `place`, which isn't queued and must not overlap with
    // `take`. An error in `take` has no caller to reach, so it goes to `failed`.
    jdwp.listen((set) => void inTurn(() => take(set)).catch(told.failed));

    return {
        go: (step) =>
            inTurn(async () => {
                // Only a stopped program has frames, so this refuses a second step while the first
                // is under way.
                const { thread } = frameAt(stops, 0);
                if (typeof step === "object") {
                    passing = step.to;
                    await place();
                } else if (step !== "on") {
                    stepping = await want("step", { only: "step", thread, size: byLine, depth: depths[step] });
                }
                // Reported before the resume, so that `running` can't follow the next `stopped`.
                told.running();
                await resume();
            }),
        setBreakpoints: (wished) =>
            inTurn(async () => {
                breakpoints = wished;
                await place();
            }),
        // Checked within the turn: if a step was queued earlier, the request is refused instead of
        // reading frames that are gone.
        variables: (stop, frame) => inTurn(async () => values.variables(frameAt(stop, frame))),
        parts: (stop, parts, from) =>
            inTurn(async () => {
                frameAt(stop, 0);
                return values.parts(parts, from);
            }),
        change: (stop, frame, place, text) => inTurn(async () => values.change(frameAt(stop, frame), place, text)),
    };
}
