/*
 * Checks the scanner by writing its events as short strings, from well-formed tags to text that is
 * cut off or isn't markup.
 */
import { expect, test } from "vitest";
import { scanMarkup } from "./markupScan.ts";

function scan(text: string): string[] {
    const events: string[] = [];
    scanMarkup(text, ({ kind, start, end, name, closing, selfClosing }) => {
        events.push(kind === "tag" ? `${closing ? "/" : ""}${name}${selfClosing ? "/" : ""}` : `${kind} ${text.slice(start, end)}`);
    });
    return events;
}

// Long names are cut by a window of 258 characters: after "<" it leaves 257, after "</" only 256.
test.each([
    ["<a><B.c-1:d /></a>", ["a", "b.c-1:d/", "/a"]],
    [
        "<!-- <deadlock> --><![CDATA[<a>]]><?pi <b> ?><!DOCTYPE x><c>",
        ["comment <!-- <deadlock> -->", "cdata <![CDATA[<a>]]>", "pi <?pi <b> ?>", "decl <!DOCTYPE x>", "c"],
    ],
    ["1 < 2 <a>", ["a"]],
    [`<a b="x>y" c='"/>'>z`, ["a"]],
    [`<a b="/>"/>`, ["a/"]],
    ["<a><b <c", ["a"]],
    ["<a><!-- open", ["a", "comment <!-- open"]],
    ["< <!-- nothing can close the first", []],
    [`<${"n".repeat(300)}></${"n".repeat(300)}>`, ["n".repeat(257), `/${"n".repeat(256)}`]],
])("%s", (text, events) => {
    expect(scan(text)).toEqual(events);
});

test('stops on request, and reads a text with nothing but "<" once', () => {
    const seen: (string | undefined)[] = [];
    scanMarkup("<a><b><c>", ({ name }) => {
        seen.push(name);
        return name !== "b";
    });
    expect(seen).toEqual(["a", "b"]);
    // The ">" at the very end keeps the scanner from giving up early, so it has to step over two
    // million "<" without searching for the end of each.
    expect(scan(`${"<1".repeat(2_000_000)}<a>`)).toEqual(["a"]);
});
