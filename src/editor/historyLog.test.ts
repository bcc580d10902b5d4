/*
 * Tests that a log of entries survives being written to bytes and read back. The first test plays
 * random edits, undos and redos on plain strings, keeping `past` and `future` as whole texts
 * beside the entries, and compares these with the states rebuilt from the log. The second damages
 * the end of a log and checks how much of it still counts.
 */
import { expect, test } from "vitest";
import { entriesOf, readHistory, writeEntries, type Entry, type Moment, type Step, type TextHistory } from "./historyLog.ts";

/**
 * Changes apply one after another without shifting offsets, because the last place comes first: on
 * "abc", replacing 1 unit at 2 with "X" and then 1 at 0 with "Y" gives "YbX".
 */
const changed = (text: string, moment: Moment): string =>
    moment.reduce((before, { at, removed, text }) => before.slice(0, at) + text + before.slice(at + removed), text);
const after = (text: string, steps: Step[]): string => steps.flat().reduce(changed, text);
/** Returns the text after each step, from the beginning to the end of redo. */
const states = ({ text, done, undone }: TextHistory): string[] =>
    [...done, ...undone.toReversed()].reduce((all, step) => [...all, after(all.at(-1)!, [step])], [text]);

test("whatever was typed, undone and redone, the log reproduces every state of the text", () => {
    let seed = 7;
    // The fixed seed repeats the same run each time. The product stays below 2^53, so the
    // remainder is exact.
    const random = (below: number): number => {
        seed = (seed * 48271) % 0x7fffffff;
        return seed % below;
    };
    // The lone surrogate at the end survives UTF-8 only because JSON writes it as an escape.
    const beginning = "SELECT 🐘;\n\ud83d";
    let past = [beginning];
    let future: string[] = [];
    const entries: Entry[] = [{ text: beginning }];
    let lastTyped = -1;
    for (let round = 0; round < 3000; round++) {
        const now = past.at(-1)!;
        const what = random(10);
        if (what === 0 && past.length > 1) {
            future.push(past.pop()!);
            entries.push("undo");
            lastTyped = -1;
        } else if (what === 1 && future.length > 0) {
            past.push(future.pop()!);
            entries.push("redo");
            lastTyped = -1;
        } else {
            const isTyping = lastTyped >= 0 && what > 4;
            const at = isTyping ? lastTyped : random(now.length + 1);
            // Slicing at 4 splits the hedgehog's surrogate pair, so inserted texts end in half a
            // character too.
            const moment = [{ at, removed: isTyping ? 0 : random(Math.min(3, now.length - at + 1)), text: "ab\n🦔'".slice(random(3), 4) }];
            const next = changed(now, moment);
            entries.push({ moment, opensStep: !isTyping });
            // Continued typing belongs to the open step, so it replaces the newest state instead
            // of adding one.
            past = isTyping ? [...past.slice(0, -1), next] : [...past, next];
            future = [];
            lastTyped = at + moment[0]!.text.length;
        }
    }
    const bytes = writeEntries(entries);
    const history = readHistory(bytes)!;
    expect(states(history)).toEqual([...past, ...future.toReversed()]);
    expect(history.undone).toHaveLength(future.length);
    expect(history.length).toBe(bytes.length);

    const again = readHistory(writeEntries(entriesOf(history)))!;
    expect(states(again)).toEqual(states(history));
    expect(again.undone).toHaveLength(future.length);
});

test("a truncated log continues after its last complete line", () => {
    const whole = writeEntries([{ text: "é" }, { moment: [{ at: 1, removed: 0, text: "ö" }], opensStep: true }]);
    const cut = writeEntries([{ text: "é" }, { moment: [{ at: 1, removed: 0, text: "ö" }], opensStep: true }, "undo"]).slice(0, -2);
    expect(readHistory(cut)).toEqual({ text: "é", done: [[[{ at: 1, removed: 0, text: "ö" }]]], undone: [], length: whole.length });
    // "[2," is a complete line but not valid JSON. Reading stops there, so the undo behind it is
    // not applied.
    const spoilt = Uint8Array.from([...whole, ...new TextEncoder().encode("[2,\n[0]\n")]);
    expect(readHistory(spoilt)).toMatchObject({ undone: [], length: whole.length });
    expect(readHistory(new Uint8Array())).toBeUndefined();
});
