/*
 * Tests the debugger's end of the JDWP connection against a real Java program and against sockets
 * that misbehave. The first two tests start the compiled program through `debug`, which stops it
 * once its class is loaded but before its own code runs. The functions it returns share one queue
 * of events: `want` requests an event, `go` resumes the program and takes the next event from the
 * queue. Since the requested events suspend the whole program, it stands still between two calls
 * of `go`. The last test needs no Java and plays the other end itself.
 */
import { once } from "node:events";
import { connect, createServer, type AddressInfo, type Socket } from "node:net";
import { afterAll, expect, test } from "vitest";
import { compileJava, startForDebugger } from "../../../tools/javaProgram.ts";
import {
    arrays,
    classLoaders,
    classObjects,
    eventRequests,
    methods,
    modules,
    objectReference,
    program,
    referenceType,
    stackFrames,
    stringReference,
    threadGroups,
    threads,
    type Command,
} from "./commands.ts";
import { eventKinds, type EventName, type EventSet, type Modifier, type ProgramEvent } from "./events.ts";
import { JdwpConnection } from "./jdwpConnection.ts";
import type { Location, Value } from "./packetForms.ts";

const java = compileJava({
    "Demo.java": `public class Demo {
    static class Rec { int id = 7; String name = "Zoë"; int[] list = {10, 20, 30}; Rec next; double half = 0.5; char sign = 'ß'; long big = Long.MIN_VALUE; byte[] none = {}; }
    static short small = -3;
    static int twice(int n) {
        int r = n * 2;
        return r;
    }
    public static void main(String[] args) {
        Rec rec = new Rec();
        int total = 5;

        total = twice(total);
        rec.next = new Rec();
        System.out.println("total " + total + " " + rec.name);
        try { Object o = null; o.hashCode(); } catch (RuntimeException e) { System.out.println("caught"); }
    }
}`,
});
afterAll(() => java.remove());

/**
 * Picks the member of the union by its name, so that `go("exception")` returns an event with
 * `caughtAt` without a cast in the tests.
 */
type EventOf<Name extends EventName> = Extract<ProgramEvent, { is: Name }>;

/** Starts a program that waits before its first line, with functions for debugging it. */
async function debug() {
    const { socket, output, kill } = await startForDebugger(java);
    const jdwp = await JdwpConnection.open(socket);
    // Events that arrive while nobody is waiting stay here, so an event that comes before the
    // answer to `resume` isn't lost.
    const told: EventSet[] = [];
    // Holds one waiter at most, so two calls of `next` must not wait at the same time.
    let wake: (() => void) | undefined;
    jdwp.listen((events) => {
        told.push(events);
        wake?.();
    });
    /** Returns the next event, which must be of this kind. */
    async function next<Name extends EventName>(name: Name): Promise<EventOf<Name>> {
        // The condition is checked again after waking. Calling an old `wake` is harmless, since
        // its promise is already resolved.
        while (told.length === 0) {
            await new Promise<void>((resolve) => {
                wake = resolve;
            });
        }
        // Takes a whole set from the queue but looks at its first event only. Requests that could
        // fire at the same moment would lose the others.
        const [event] = told.shift()!.events;
        expect(event).toMatchObject({ is: name });
        return event as EventOf<Name>;
    }
    // With `suspends` 2, the whole program stops at the event and stays stopped until `go`. The
    // result is the number needed to clear the request.
    const want = async (kind: EventName, ...modifiers: Modifier[]): Promise<number> =>
        (await jdwp.ask(eventRequests.set, { kind: eventKinds[kind], suspends: 2, modifiers })).request;
    async function go<Name extends EventName>(name: Name): Promise<EventOf<Name>> {
        await jdwp.ask(program.resume, {});
        return next(name);
    }
    // Steps by one line. The request is cleared afterwards because it would otherwise stop the
    // program again on later lines.
    async function step(thread: bigint, depth: number): Promise<Location> {
        const request = await want("step", { only: "step", thread, size: 1, depth });
        const { location } = await go("step");
        await jdwp.ask(eventRequests.clear, { kind: eventKinds.step, request });
        return location;
    }
    // Finds the last line that begins at or before the index. If lines begin at the indexes 0, 8
    // and 10, index 9 belongs to the second one.
    async function lineOf({ type, method, index }: Location): Promise<number> {
        const { lines } = await jdwp.ask(methods.lineTable, { type, method });
        return lines.findLast((line) => line.index <= index)!.line;
    }
    // The start event must be taken from the queue first, or `go` would return it in place of the
    // next one. The class isn't loaded yet at this point, so its IDs can only be asked for after
    // `classPrepare`.
    await next("programStart");
    // Without a `*`, the pattern matches `Demo` alone and not the nested `Demo$Rec`.
    await want("classPrepare", { only: "classMatch", pattern: "Demo" });
    const { type, thread } = await go("classPrepare");
    const { methods: own } = await jdwp.ask(referenceType.methods, { type });
    const main = own.find(({ name }) => name === "main")!.method;
    return { jdwp, socket, output, kill, want, go, step, lineOf, type, thread, main };
}

// One continuous session: each part relies on where the program was stopped by the part before it.
test("a Java program stops, shows and changes its variables, steps, and continues without a debugger", async () => {
    const { jdwp, output, want, go, step, lineOf, type, thread, main } = await debug();
    const { lines } = await jdwp.ask(methods.lineTable, { type, method: main });
    // A breakpoint needs an index in the bytecode, so the line is translated through the table
    // first.
    const { index } = lines.find(({ line }) => line === 12)!;
    const breakpoint = await want("breakpoint", { only: "location", location: { kind: 1, type, method: main, index } });
    expect(await go("breakpoint")).toMatchObject({ request: breakpoint, location: { method: main, index } });

    const { frames } = await jdwp.ask(threads.frames, { thread, from: 0, count: -1 });
    const { frame } = frames[0]!;
    const { variables } = await jdwp.ask(methods.variableTable, { type, method: main });
    const there = variables.filter(({ from, length }) => from <= index && index < from + BigInt(length));
    expect(there.map(({ name }) => name)).toEqual(["args", "rec", "total"]);
    // The signatures `[Ljava/lang/String;`, `LDemo$Rec;` and `I` give the tags `[`, `L` and `I`.
    const slots = there.map(({ slot, signature }) => ({ slot, tag: signature[0]! }));
    const { values } = await jdwp.ask(stackFrames.getValues, { thread, frame, slots });
    expect(values[2]).toEqual({ tag: "I", value: 5 });

    // The value of an object is its ID; its fields have to be asked for separately, by way of its
    // type.
    const object = values[1]!.value as bigint;
    const { type: recordType } = await jdwp.ask(objectReference.referenceType, { object });
    const { fields } = await jdwp.ask(referenceType.fields, { type: recordType });
    const inner = await jdwp.ask(objectReference.getValues, { object, fields: fields.map(({ field }) => field) });
    // The values come without names, in the order of the requested fields, so the position links
    // them.
    const byName = Object.fromEntries(fields.map(({ name }, at) => [name, inner.values[at]!])) as Record<string, Value>;
    // A null reference has the ID 0. `Long.MIN_VALUE` shows that a long is read with its sign:
    // unsigned, it would be 2 to the power of 63.
    expect(byName).toMatchObject({
        id: { value: 7 },
        next: { tag: "L", value: 0n },
        half: { tag: "D", value: 0.5 },
        sign: { tag: "C", value: "ß" },
        big: { tag: "J", value: -(2n ** 63n) },
    });
    expect(await jdwp.ask(stringReference.value, { object: byName["name"]!.value as bigint })).toEqual({ text: "Zoë" });
    const list = { object: byName["list"]!.value as bigint };
    expect((await jdwp.ask(arrays.getValues, { ...list, from: 1, count: 2 })).values).toEqual([
        { tag: "I", value: 20 },
        { tag: "I", value: 30 },
    ]);

    // A field takes the ID of an object, so the text must first become a string inside the
    // program. The umlaut tests writing text, as "Zoë" above tests reading it.
    const { object: name } = await jdwp.ask(program.createString, { text: "Ünal" });
    const field = fields.find((one) => one.name === "name")!.field;
    await jdwp.ask(objectReference.setValues, { object, values: [{ field, value: { tag: "s", value: name } }] });
    await jdwp.ask(stackFrames.setValues, { thread, frame, values: [{ slot: slots[2]!.slot, value: { tag: "I", value: 21 } }] });

    // After "out", the calling line isn't finished yet, since the result still has to be stored.
    const way: number[] = [];
    for (const depth of [0, 1, 2]) {
        way.push(await lineOf(await step(thread, depth)));
    }
    expect(way).toEqual([5, 6, 12]);
    // `frame` was read before the steps, and continuing the thread has made its ID invalid.
    await expect(jdwp.ask(stackFrames.thisObject, { thread, frame })).rejects.toThrow("it has continued since (error 30)");

    // Both filters must match. A type of 0 allows all exceptions, and the class pattern limits
    // them to those thrown in `Demo`, so exceptions inside Java's own classes don't stop the
    // program.
    await want("exception", { only: "exception", type: 0n, caught: true, uncaught: true }, { only: "classMatch", pattern: "Demo" });
    const thrown = await go("exception");
    // The `try` and its `catch` are on the same line, so both locations lead to 15.
    expect([await lineOf(thrown.location), await lineOf(thrown.caughtAt)]).toEqual([15, 15]);
    // The program is still stopped at the exception here. The complete output below shows that
    // closing lets it continue.
    await jdwp.close();
    expect(await output).toBe("total 42 Ünal\ncaught\n");
    await expect(jdwp.ask(program.version, {})).rejects.toThrow("The debugger has left the program.");
});

// A form that is too short may still yield plausible values, so this test checks that no bytes are
// left over.
test("every answer is read to the last byte", async () => {
    const { jdwp, go, want, type, thread, main, output } = await debug();
    // Moves on from loading the class to a method of `Demo`, so that the thread's first frame
    // belongs to this class.
    await want("methodEntry", { only: "class", type });
    await go("methodEntry");
    // Copies the command and replaces only how its answer is read; the request is sent as usual.
    const whole = <Sent, Got>(command: Command<Sent, Got>, given: Sent): Promise<Got> =>
        jdwp.ask(
            {
                ...command,
                gets: {
                    ...command.gets,
                    read(from) {
                        const got = command.gets.read(from);
                        // The numbers of the command are compared with themselves so that a
                        // failure shows which command it was. Only the 0 is really tested.
                        expect([command.set, command.number, from.left]).toEqual([command.set, command.number, 0]);
                        return got;
                    },
                },
            },
            given,
        );
    const { frames } = await whole(threads.frames, { thread, from: 0, count: 1 });
    const { frame } = frames[0]!;
    const { object: loader } = await whole(referenceType.classLoader, { type });
    const { group } = await whole(threads.group, { thread });
    const { module } = { module: (await whole(referenceType.module, { type })).object };
    const { object } = await whole(referenceType.classObject, { type });
    const method = { type, method: main };
    expect((await whole(program.version, {})).name).toContain("VM");
    expect((await whole(program.capabilities, {})).canGetBytecodes).toBe(true);
    expect((await whole(program.allClasses, {})).classes.find((one) => one.type === type)).toMatchObject({ signature: "LDemo;" });
    expect((await whole(referenceType.sourceFile, { type })).name).toBe("Demo.java");
    expect((await whole(classObjects.reflectedType, { object })).type).toBe(type);
    expect((await whole(threadGroups.children, { group })).threads).toContain(thread);
    // These requests don't wait for each other's answers, which works because a JDWP reply carries
    // the ID of its request. The program remains stopped meanwhile, so `frame` stays valid.
    await Promise.all([
        whole(program.classesBySignature, { signature: "LDemo;" }),
        whole(program.allThreads, {}),
        whole(program.topLevelThreadGroups, {}),
        whole(program.classPaths, {}),
        whole(program.newCapabilities, {}),
        whole(program.allClassesWithGeneric, {}),
        whole(program.instanceCounts, { types: [type] }),
        whole(program.allModules, {}),
        whole(program.holdEvents, {}),
        whole(program.releaseEvents, {}),
        whole(referenceType.signature, { type }),
        whole(referenceType.modifiers, { type }),
        whole(referenceType.nestedTypes, { type }),
        whole(referenceType.status, { type }),
        whole(referenceType.interfaces, { type }),
        whole(referenceType.signatureWithGeneric, { type }),
        whole(referenceType.fieldsWithGeneric, { type }),
        whole(referenceType.methodsWithGeneric, { type }),
        whole(referenceType.instances, { type, most: 5 }),
        whole(referenceType.classFileVersion, { type }),
        whole(referenceType.constantPool, { type }),
        whole(methods.bytecodes, method),
        whole(methods.isObsolete, method),
        whole(methods.variableTableWithGeneric, method),
        whole(objectReference.monitorInfo, { object }),
        whole(objectReference.isCollected, { object }),
        whole(objectReference.referringObjects, { object, most: 5 }),
        whole(threads.name, { thread }),
        whole(threads.status, { thread }),
        whole(threads.frameCount, { thread }),
        whole(threads.ownedMonitors, { thread }),
        whole(threads.contendedMonitor, { thread }),
        whole(threads.suspendCount, { thread }),
        whole(threads.ownedMonitorsWithDepth, { thread }),
        whole(threadGroups.name, { group }),
        whole(threadGroups.parent, { group }),
        whole(classLoaders.visibleClasses, { object: loader }),
        whole(modules.name, { object: module }),
        whole(modules.classLoader, { object: module }),
        whole(stackFrames.thisObject, { thread, frame }),
    ]);
    // Has to come last, since it ends the program and with it the connection.
    await whole(program.exit, { code: 0 });
    expect(await jdwp.ended).toMatch("ended the connection");
    // Nothing was printed because the program was ended before it reached the first `println`.
    expect(await output).toBe("");
});

/** Both ends of a connection. */
async function pair(): Promise<[Socket, Socket]> {
    // Port 0 lets the system choose a free port, which can be read once the server is listening.
    const server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    // Without a listener, an error on this socket, such as a reset by the other end, would be
    // thrown and fail the run.
    const other = connect((server.address() as AddressInfo).port, "127.0.0.1").on("error", () => {});
    const [socket] = (await once(server, "connection")) as [Socket];
    // Stops accepting further connections; the one that exists stays open.
    server.close();
    return [socket, other];
}

// The tested end is the first socket of each pair, and the second plays a caller that goes wrong
// at a later point each time: the greeting, silence, the first answer, the size of a packet.
test("callers that can't be debugged are reported, and every wait ends", async () => {
    const [loud, visitor] = await pair();
    visitor.write("GET / HTTP/1.1\r\n\r\n");
    await expect(JdwpConnection.open(loud)).rejects.toThrow("isn't a program that can be debugged");
    const [mute] = await pair();
    // The limit is given in milliseconds and reported in seconds: 50 becomes 0.05.
    await expect(JdwpConnection.open(mute, 50)).rejects.toThrow("didn't identify itself within 0.05 s");
    const [hung, greeter] = await pair();
    // A correct greeting and then silence, so the wait for the greeting succeeds and the one for
    // an answer runs out.
    greeter.write("JDWP-Handshake");
    await expect(JdwpConnection.open(hung, 50)).rejects.toThrow("didn't answer within 0.05 s");
    const [wild, liar] = await pair();
    // After the greeting come the 11 bytes of a reply's header: the length, the ID 1, the reply
    // flag 0x80 and the error code 0. The length 0xff000000 is 255 × 16777216 = 4278190080; read
    // as a signed number it would be negative.
    liar.write(Buffer.concat([Buffer.from("JDWP-Handshake"), Buffer.from([0xff, 0, 0, 0, 0, 0, 0, 1, 0x80, 0, 0])]));
    await expect(JdwpConnection.open(wild)).rejects.toThrow("a packet of 4278190080 bytes");
});
