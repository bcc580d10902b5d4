// The commands that a debugger can send to a program. Each one has the number of its set, its own number, the data that it sends and the
// data that it receives.
import {
    arrayPart,
    bareValue,
    byte,
    bytes,
    fieldId,
    frameId,
    int,
    list,
    location,
    long,
    methodId,
    objectId,
    record,
    tag,
    text,
    truth,
    typeId,
    value,
    type Fields,
    type Filled,
    type Form,
} from "./packetForms.ts";
import { modifiers } from "./events.ts";

/**
 * Describes one exchange as data, so that one function can carry out each command. `Sent` and
 * `Got` let `ask` check the data a caller passes in and give the answer its type.
 */
export interface Command<Sent, Got> {
    /**
     * The set and the number each take one byte in the header of a JDWP packet. Together they
     * identify the command.
     */
    set: number;
    number: number;
    sends: Form<Sent>;
    gets: Form<Got>;
}

/**
 * Takes plain field lists and wraps both in `record`. Packets contain no field names, so the order
 * of the keys in a literal is the order of the data in the packet. Swapping two keys would still
 * compile but would misread the answer.
 */
const command = <Sent extends Fields, Got extends Fields>(
    set: number,
    number: number,
    sends: Sent,
    gets: Got,
): Command<Filled<Sent>, Filled<Got>> => ({ set, number, sends: record(sends), gets: record(gets) });

/**
 * The pieces from here to `outcome` are shared by the commands below, either whole or spread into
 * a longer record. Some serve in both directions: `superclass` sends a `type` and gets one.
 */
const type = { type: typeId };
const method = { type: typeId, method: methodId };
const object = { object: objectId };
const thread = { thread: objectId };
/**
 * `kind` tells what the ID stands for: 1 is a class, 2 an interface, 3 an array.
 */
const types = { types: list(record({ kind: byte, type: typeId })) };
/**
 * The protocol puts a tag before each object here, which is the same layout as a `value`, so
 * callers get tagged IDs and not bare ones.
 */
const objects = { objects: list(value) };
/**
 * The end of each request that invokes a method. It has to be spread last, after the IDs.
 */
const call = { arguments: list(value), options: int };
/**
 * Both parts are present in each answer. `exception` has the ID 0 if nothing was thrown, so it
 * must be looked at before `result` is used.
 */
const outcome = { result: value, exception: value };

/**
 * Set 1 is about the program as a whole. The size of IDs is up to the Java VM; the answer to
 * `idSizes` contains no IDs itself, so it can be read before their sizes are known. Suspending is
 * counted: two calls of `suspend` need two of `resume`.
 */
export const program = {
    version: command(1, 1, {}, { description: text, major: int, minor: int, version: text, name: text }),
    classesBySignature: command(1, 2, { signature: text }, { classes: list(record({ kind: byte, type: typeId, status: int })) }),
    allClasses: command(1, 3, {}, { classes: list(record({ kind: byte, type: typeId, signature: text, status: int })) }),
    allThreads: command(1, 4, {}, { threads: list(objectId) }),
    topLevelThreadGroups: command(1, 5, {}, { groups: list(objectId) }),
    /** Cancels all requests of the debugger and lets the program continue without it. */
    dispose: command(1, 6, {}, {}),
    idSizes: command(1, 7, {}, { field: int, method: int, object: int, type: int, frame: int }),
    suspend: command(1, 8, {}, {}),
    resume: command(1, 9, {}, {}),
    exit: command(1, 10, { code: int }, {}),
    createString: command(1, 11, { text }, { object: objectId }),
    capabilities: command(
        1,
        12,
        {},
        {
            canWatchFieldModification: truth,
            canWatchFieldAccess: truth,
            canGetBytecodes: truth,
            canGetSyntheticAttribute: truth,
            canGetOwnedMonitorInfo: truth,
            canGetCurrentContendedMonitor: truth,
            canGetMonitorInfo: truth,
        },
    ),
    classPaths: command(1, 13, {}, { folder: text, classPaths: list(text), startPaths: list(text) }),
    disposeObjects: command(1, 14, { objects: list(record({ object: objectId, count: int })) }, {}),
    holdEvents: command(1, 15, {}, {}),
    releaseEvents: command(1, 16, {}, {}),
    /** There are 32 of them, starting with those of `capabilities`. */
    newCapabilities: command(1, 17, {}, Object.fromEntries(Array.from({ length: 32 }, (_, at) => [`capability${at + 1}`, truth]))),
    redefineClasses: command(1, 18, { classes: list(record({ type: typeId, content: bytes })) }, {}),
    setDefaultStratum: command(1, 19, { name: text }, {}),
    allClassesWithGeneric: command(
        1,
        20,
        {},
        { classes: list(record({ kind: byte, type: typeId, signature: text, generic: text, status: int })) },
    ),
    instanceCounts: command(1, 21, { types: list(typeId) }, { counts: list(long) }),
    allModules: command(1, 22, {}, { modules: list(objectId) }),
};

/**
 * `flags` is left out here and in `routine`, because the variants with generics put `generic`
 * between the signature and the flags.
 */
const field = { field: fieldId, name: text, signature: text };
const routine = { method: methodId, name: text, signature: text };

/**
 * Set 2 takes the ID of a class, an interface or an array type. `getValues` reads static fields;
 * those of an instance are read with `objectReference.getValues`.
 */
export const referenceType = {
    signature: command(2, 1, type, { signature: text }),
    classLoader: command(2, 2, type, object),
    modifiers: command(2, 3, type, { flags: int }),
    fields: command(2, 4, type, { fields: list(record({ ...field, flags: int })) }),
    methods: command(2, 5, type, { methods: list(record({ ...routine, flags: int })) }),
    getValues: command(2, 6, { type: typeId, fields: list(fieldId) }, { values: list(value) }),
    sourceFile: command(2, 7, type, { name: text }),
    nestedTypes: command(2, 8, type, types),
    status: command(2, 9, type, { status: int }),
    interfaces: command(2, 10, type, { types: list(typeId) }),
    classObject: command(2, 11, type, object),
    sourceDebugExtension: command(2, 12, type, { text }),
    signatureWithGeneric: command(2, 13, type, { signature: text, generic: text }),
    fieldsWithGeneric: command(2, 14, type, { fields: list(record({ ...field, generic: text, flags: int })) }),
    methodsWithGeneric: command(2, 15, type, { methods: list(record({ ...routine, generic: text, flags: int })) }),
    instances: command(2, 16, { type: typeId, most: int }, objects),
    classFileVersion: command(2, 17, type, { major: int, minor: int }),
    constantPool: command(2, 18, type, { count: int, content: bytes }),
    module: command(2, 19, type, object),
};

/**
 * Set 3 changes static fields and runs static methods. For `newInstance` the method is a
 * constructor, and `result` is the new object. Invoking needs a thread that an event has
 * suspended.
 */
export const classType = {
    superclass: command(3, 1, type, type),
    setValues: command(3, 2, { type: typeId, values: list(record({ field: fieldId, value: bareValue })) }, {}),
    invokeMethod: command(3, 3, { type: typeId, thread: objectId, method: methodId, ...call }, outcome),
    newInstance: command(3, 4, { type: typeId, thread: objectId, method: methodId, ...call }, outcome),
};
/**
 * The new array comes back as a tagged object, hence `value` and not `objectId`.
 */
export const arrayType = { newInstance: command(4, 1, { type: typeId, length: int }, { array: value }) };
export const interfaceType = {
    invokeMethod: command(5, 1, { type: typeId, thread: objectId, method: methodId, ...call }, outcome),
};

/**
 * The start of an entry in both variable tables. `generic`, if requested, comes between these and
 * `length`.
 */
const variable = { from: long, name: text, signature: text };

/**
 * Set 6 needs the type as well as the method, since the ID of a method is only meaningful within
 * its type. With `from` 8 and `length` 20, a variable exists at the indexes 8 to 27.
 */
export const methods = {
    lineTable: command(6, 1, method, { first: long, last: long, lines: list(record({ index: long, line: int })) }),
    /** A variable exists for `length` positions from the index `from`. `argumentWords` is the number of slots for arguments. */
    variableTable: command(6, 2, method, { argumentWords: int, variables: list(record({ ...variable, length: int, slot: int })) }),
    bytecodes: command(6, 3, method, { content: bytes }),
    isObsolete: command(6, 4, method, { isObsolete: truth }),
    variableTableWithGeneric: command(6, 5, method, {
        argumentWords: int,
        variables: list(record({ ...variable, generic: text, length: int, slot: int })),
    }),
};

/**
 * Set 9 has no command with the number 4, so the gap is intended. In `invokeMethod` the thread
 * comes before the type, unlike in `classType`. An ID doesn't keep its object alive;
 * `disableCollection` does, until `enableCollection`.
 */
export const objectReference = {
    referenceType: command(9, 1, object, { kind: byte, type: typeId }),
    getValues: command(9, 2, { object: objectId, fields: list(fieldId) }, { values: list(value) }),
    setValues: command(9, 3, { object: objectId, values: list(record({ field: fieldId, value: bareValue })) }, {}),
    monitorInfo: command(9, 5, object, { owner: objectId, count: int, waiting: list(objectId) }),
    invokeMethod: command(9, 6, { object: objectId, thread: objectId, type: typeId, method: methodId, ...call }, outcome),
    disableCollection: command(9, 7, object, {}),
    enableCollection: command(9, 8, object, {}),
    isCollected: command(9, 9, object, { isCollected: truth }),
    referringObjects: command(9, 10, { object: objectId, most: int }, objects),
};
/**
 * Reads the characters of a string. Other commands return just the ID of the string object.
 */
export const stringReference = { value: command(10, 1, object, { text }) };

/**
 * Set 11. The frames of a thread can only be read while it is suspended, and frame 0 of the answer
 * is the innermost call. `resume` lowers the suspend count by one, so the thread continues once
 * the count reaches 0.
 */
export const threads = {
    name: command(11, 1, thread, { name: text }),
    suspend: command(11, 2, thread, {}),
    resume: command(11, 3, thread, {}),
    status: command(11, 4, thread, { status: int, suspended: int }),
    group: command(11, 5, thread, { group: objectId }),
    /** A `count` of -1 means all frames. The ID of a frame is valid until the thread continues. */
    frames: command(11, 6, { thread: objectId, from: int, count: int }, { frames: list(record({ frame: frameId, location })) }),
    frameCount: command(11, 7, thread, { count: int }),
    ownedMonitors: command(11, 8, thread, objects),
    contendedMonitor: command(11, 9, thread, { object: value }),
    stop: command(11, 10, { thread: objectId, exception: objectId }, {}),
    interrupt: command(11, 11, thread, {}),
    suspendCount: command(11, 12, thread, { count: int }),
    ownedMonitorsWithDepth: command(11, 13, thread, { objects: list(record({ object: value, depth: int })) }),
    forceEarlyReturn: command(11, 14, { thread: objectId, value }, {}),
};
/**
 * For a group at the top, `parent` returns the ID 0.
 */
export const threadGroups = {
    name: command(12, 1, { group: objectId }, { name: text }),
    parent: command(12, 2, { group: objectId }, { group: objectId }),
    children: command(12, 3, { group: objectId }, { threads: list(objectId), groups: list(objectId) }),
};

/**
 * Set 13. The requested range must lie within the array, so ask for `length` first. From {10, 20,
 * 30}, `from` 1 and `count` 2 give 20 and 30.
 */
export const arrays = {
    length: command(13, 1, object, { length: int }),
    /** An empty array returns an error even if no values are requested. */
    getValues: command(13, 2, { object: objectId, from: int, count: int }, { values: arrayPart }),
    setValues: command(13, 3, { object: objectId, from: int, values: arrayPart }, {}),
};
export const classLoaders = { visibleClasses: command(14, 1, object, types) };

/**
 * The number that `set` returns comes back as `request` in the events it causes. `clear` needs
 * this number together with the same `kind`.
 */
export const eventRequests = {
    /** `suspends` is 0 for nothing, 1 for the thread, 2 for the program. */
    set: command(15, 1, { kind: byte, suspends: byte, modifiers }, { request: int }),
    clear: command(15, 2, { kind: byte, request: int }, {}),
    clearAllBreakpoints: command(15, 3, {}, {}),
};

/**
 * A frame is addressed together with its thread, and the ID becomes invalid once that thread
 * continues.
 */
const frame = { thread: objectId, frame: frameId };

/**
 * Set 16. For `getValues` the caller states the tag of each slot, which is the first character of
 * the variable's signature. In a static method, `thisObject` returns the ID 0.
 */
export const stackFrames = {
    getValues: command(16, 1, { ...frame, slots: list(record({ slot: int, tag })) }, { values: list(value) }),
    setValues: command(16, 2, { ...frame, values: list(record({ slot: int, value })) }, {}),
    thisObject: command(16, 3, frame, { object: value }),
    popFrames: command(16, 4, frame, {}),
};
/**
 * The way back from `referenceType.classObject`: from a `Class` object to the type it represents.
 */
export const classObjects = { reflectedType: command(17, 1, object, { kind: byte, type: typeId }) };
export const modules = {
    name: command(18, 1, object, { name: text }),
    classLoader: command(18, 2, object, { loader: objectId }),
};
