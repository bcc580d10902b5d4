import { Worker } from "node:worker_threads";
import { afterEach, expect, test } from "vitest";
import { createParseClient, type ParseClient } from "./parseClient.ts";
import type { ScriptWorker } from "./workerClient.ts";

/** The parts of a browser worker's global object that the code needs. */
const globals = `
    const port = require("node:worker_threads").parentPort;
    const methods = ["on", "postMessage", "addEventListener"].map((name) => [name, port[name].bind(port)]);
    Object.assign(globalThis, { self: globalThis, name: "mssql" }, Object.fromEntries(methods));
`;

/** A thread that looks like a browser's worker, from both sides. */
function workerOf(code: string): ScriptWorker {
    const thread = new Worker(`${globals} ${code}`, { eval: true });
    return {
        postMessage: (message: unknown) => thread.postMessage(message),
        terminate: () => void thread.terminate(),
        addEventListener: (type: string, listener: (event: object) => void) =>
            void thread.on(type, (value) => listener(type === "message" ? { data: value } : { message: String(value) })),
    } as ScriptWorker;
}

const parser = `import("tsx/esm/api").then(({ tsImport }) => tsImport("./parseWorker.ts", ${JSON.stringify(import.meta.url)}))`;
let client: ParseClient;

/** Creates a client whose workers run these pieces of code, one after the other. */
function clientOf(codes: string[], longestSilence?: number): ParseClient {
    client = createParseClient("mssql", () => workerOf(codes.shift()!), longestSilence);
    return client;
}

afterEach(() => client.dispose());

test("only questions about the newest text get an answer, others get null", async () => {
    const { update, check, declarationsAt, close } = clientOf([parser]);
    update("one", "SELECT (;");
    update("two", "DECLARE @a INT;");
    const overtaken = [check("one"), declarationsAt("one", 3)];
    const other = declarationsAt("two", 15);
    update("one", "SELECT 1;\nGO\nSELECT );");
    const newest = check("one");
    expect(await Promise.all(overtaken)).toEqual([null, null]);
    expect(await newest).toMatchObject({ errors: [{ start: 20, end: 21, line: 3, column: 7 }], unchecked: 0 });
    expect((await other)!.variables).toMatchObject([{ name: "@a", typeText: "INT" }]);
    // The worker already has this text.
    expect(await check("two")).toEqual({ errors: [], unchecked: 0 });

    const late = check("two");
    close("two");
    expect([await late, await check("two")]).toEqual([null, null]);
});

test("a worker that crashes or hangs is replaced, and its callers get an error", async () => {
    const faults: [string, RegExp][] = [
        ["throw new Error('no such file')", /crashed.*no such file/],
        ["self.on('message', () => { throw new Error('out of luck'); })", /crashed.*out of luck/],
        ["self.on('message', () => { for (;;); })", /silent for 3 s/],
    ];
    const sound = "self.on('message', ({ id }) => self.postMessage({ id, answer: [] }))";
    const { update, check } = clientOf([...faults.map(([code]) => code), sound], 3000);
    update("one", "SELECT 1;");
    update("two", "SELECT 2;");
    for (const [, message] of faults) {
        for (const caller of await Promise.allSettled([check("one"), check("two")])) {
            expect(caller).toMatchObject({ reason: { message: expect.stringMatching(message) } });
        }
    }
    expect(await check("two")).toEqual([]);
});

test("a worker that is stuck on an old text is replaced without an error", async () => {
    const stubborn =
        "self.on('message', ({ id, text }) => { self.postMessage({ id }); setTimeout(() => { for (; text === 'old';); }, 100); })";
    const sound = "self.on('message', ({ id, text }) => self.postMessage({ id, answer: [text] }))";
    const { update, check } = clientOf([stubborn, sound], 10_000);
    update("one", "old");
    update("two", "other");
    const overtaken = check("one");
    const patient = check("two");
    await new Promise((resolve) => void setTimeout(resolve, 1000));
    update("one", "new");
    expect(await Promise.all([overtaken, patient, check("one")])).toEqual([null, ["other"], ["new"]]);
});
