import {
    byte,
    fieldId,
    int,
    list,
    location,
    long,
    objectId,
    record,
    text,
    truth,
    typeId,
    value,
    type Fields,
    type Filled,
    type Form,
    type PacketReader,
} from "./packetForms.ts";

const thread = { thread: objectId };
const place = { ...thread, location };
const monitor = { ...thread, object: value, location };
const field = { ...place, kind: byte, type: typeId, field: fieldId, object: value };

/** The data of each event, after the number of its request. */
const contents = {
    step: record(place),
    breakpoint: record(place),
    exception: record({ ...place, exception: value, caughtAt: location }),
    threadStart: record(thread),
    threadEnd: record(thread),
    classPrepare: record({ ...thread, kind: byte, type: typeId, signature: text, status: int }),
    classUnload: record({ signature: text }),
    fieldAccess: record(field),
    fieldChange: record({ ...field, becomes: value }),
    methodEntry: record(place),
    methodExit: record(place),
    methodExitWithValue: record({ ...place, value }),
    monitorWanted: record(monitor),
    monitorEntered: record(monitor),
    monitorWait: record({ ...monitor, patience: long }),
    monitorWaited: record({ ...monitor, isTimedOut: truth }),
    programStart: record(thread),
    programEnd: record({}),
} satisfies Record<string, Form<unknown>>;

export type EventName = keyof typeof contents;

export const eventKinds = {
    step: 1,
    breakpoint: 2,
    exception: 4,
    threadStart: 6,
    threadEnd: 7,
    classPrepare: 8,
    classUnload: 9,
    fieldAccess: 20,
    fieldChange: 21,
    methodEntry: 40,
    methodExit: 41,
    methodExitWithValue: 42,
    monitorWanted: 43,
    monitorEntered: 44,
    monitorWait: 45,
    monitorWaited: 46,
    programStart: 90,
    programEnd: 99,
} as const satisfies Record<EventName, number>;

type ContentOf<Name extends EventName> = (typeof contents)[Name] extends Form<infer Content> ? Content : never;
/** `request` is the number of the request that caused the event, or 0 if there was none. */
export type ProgramEvent = { [Name in EventName]: { is: Name; request: number } & ContentOf<Name> }[EventName];

/** Events that happened at the same moment. */
export interface EventSet {
    /** 0 for nothing, 1 for the thread, 2 for the program. */
    suspends: number;
    events: ProgramEvent[];
}

const names = new Map(Object.entries(eventKinds).map(([name, kind]) => [kind as number, name as EventName]));

export function readEvents(from: PacketReader): EventSet {
    const suspends = byte.read(from);
    const events: ProgramEvent[] = [];
    for (let left = int.read(from); left > 0; left--) {
        const kind = byte.read(from);
        const name = names.get(kind);
        if (!name) {
            // The length of an unknown event isn't known, so the events after it can't be read either.
            break;
        }
        events.push({ is: name, request: int.read(from), ...(contents[name] as Form<object>).read(from) } as ProgramEvent);
    }
    return { suspends, events };
}

/** Filters that limit when an event is reported. */
const modifierForms = {
    count: [1, { count: int }],
    thread: [3, thread],
    class: [4, { type: typeId }],
    /** A `*` is allowed at one end. */
    classMatch: [5, { pattern: text }],
    classExclude: [6, { pattern: text }],
    location: [7, { location }],
    /** A type of 0 means all exceptions. */
    exception: [8, { type: typeId, caught: truth, uncaught: truth }],
    field: [9, { type: typeId, field: fieldId }],
    /** `size` is 0 for the smallest step, 1 for a line. `depth` is 0 for into, 1 for over, 2 for out. */
    step: [10, { ...thread, size: int, depth: int }],
    instance: [11, { object: objectId }],
    sourceName: [12, { pattern: text }],
} satisfies Record<string, [number, Fields]>;

type ModifierName = keyof typeof modifierForms;
export type Modifier = { [Name in ModifierName]: { only: Name } & Filled<(typeof modifierForms)[Name][1]> }[ModifierName];

export const modifiers: Form<Modifier[]> = list({
    read: () => {
        throw new Error("Nobody sends these to the debugger.");
    },
    write(to, modifier: Modifier) {
        const [kind, fields] = modifierForms[modifier.only];
        byte.write(to, kind);
        (record(fields) as Form<unknown>).write(to, modifier);
    },
});
