/*
 * Drives the deadlock tab in a real window: reports arrive through the file chooser, the clipboard
 * or a drag, and the tests read what the panel then shows. The helpers act on the visible panel,
 * so they follow whichever tab is in front. Results come from a worker and appear later, so most
 * checks poll. The tests also count the workers, since one that outlives its use would keep a
 * whole report in memory.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const window = windowForEachTest();
/**
 * Resolved from this module, so the directory in which the tests are started doesn't matter.
 */
const fixture = (name: string): string => fileURLToPath(new URL(`../../deadlock/fixtures/${name}`, import.meta.url));
/**
 * Panels of other tabs can stay in the page while hidden. The locator is evaluated anew at each
 * use, so it needs no update after a tab switch.
 */
const panel = (): Locator => window.page.locator("main [role=tabpanel]:visible");
const heading = (): Promise<string> => panel().getByRole("heading", { level: 2 }).innerText();
const boxOf = (name: string): Promise<string> =>
    panel()
        .getByRole("article")
        .filter({ has: window.page.getByRole("heading", { name }) })
        .innerText();
/**
 * Workers are recognized by the name of their script in the URL, so renaming analyzerWorker would
 * make this count 0.
 */
const analyzers = (): number => window.page.workers().filter((worker) => worker.url().includes("analyzerWorker")).length;

/**
 * Waits for the button, because the keys and pastes that follow need the new panel to be there.
 */
async function newReport(): Promise<void> {
    await window.page.getByRole("button", { name: "New tab" }).click();
    await window.page.getByRole("menuitem", { name: "Deadlock report", exact: true }).click();
    await panel().getByRole("button", { name: "Open a deadlock report" }).waitFor();
}

async function open(path: string): Promise<void> {
    // The wait begins before the key is pressed, or the event could be missed. It is awaited only
    // after the press, which causes it.
    const choosing = window.page.waitForEvent("filechooser");
    // A key can overtake the request to report the chooser; an answer from the page can't.
    await window.page.evaluate(() => {});
    await window.page.keyboard.press("Enter");
    await (await choosing).setFiles(path);
}

async function paste(text: string): Promise<void> {
    // Reading is allowed as well, since a test later checks what the copy button wrote.
    await window.context.grantPermissions(["clipboard-read", "clipboard-write"]);
    await window.page.evaluate((text) => navigator.clipboard.writeText(text), text);
    await window.page.keyboard.press("Control+V");
}

async function drop(path: string): Promise<void> {
    // Input through the DevTools protocol makes the browser itself produce the drag events, with a
    // real file from the disk.
    const devTools = await window.context.newCDPSession(window.page);
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
        await devTools.send("Input.dispatchDragEvent", { type, x: 300, y: 300, data: { items: [], files: [path], dragOperationsMask: 1 } });
    }
}

test("a long report can be opened and stepped through with the keyboard alone, and is still there after a restart", async () => {
    await newReport();
    await open(fixture("rid-and-page-locks.xdl"));
    await expect.poll(heading).toContain("SPID 52 and SPID 53 waited for each other. SPID 52 was the victim.");
    // The text is matched from start to end, so an extra, missing or reordered part fails. The
    // held lock has to come before the wanted one.
    expect(await boxOf("SPID 52")).toMatch(
        /^SPID 52\s+Victim\s+line 3\s+read committed\s+Holds\s+X\s+Lab\.dbo\.Heap1\s+Wants\s+U\s+page 1:256\s+UPDATE Heap2 SET v = 2 WHERE k = 9\s+Details$/,
    );

    await window.page.keyboard.press("ArrowRight");
    await expect.poll(heading).toContain("SPID 70 was the victim.");
    expect(await panel().getByRole("list", { name: "Warnings" }).innerText()).toContain('references process "processB"');
    // The report has two incidents, so a step beyond the last one leaves the number at 2.
    await window.page.keyboard.press("ArrowRight");
    await expect.poll(() => panel().getByRole("spinbutton", { name: "Incident" }).inputValue()).toBe("2");

    // The whole app ends here, not just the page, so the report and the chosen incident can only
    // come back from what was saved.
    await window.page.close();
    await window.app.end();
    await window.start();
    await window.open();
    await expect.poll(heading).toContain("SPID 70 was the victim.");
    await window.page.keyboard.press("ArrowLeft");
    await expect.poll(heading).toContain("SPID 52 was the victim.");
    // With two incidents the worker has to stay, as it draws each one on request. Closing the tab
    // ends it.
    expect(analyzers()).toBe(1);
    await window.page.keyboard.press("Control+W");
    await expect.poll(analyzers).toBe(0);
});

test("reports can be pasted and dropped, are refused with a reason, and never replace another", async () => {
    await newReport();
    await paste("SELECT 1");
    await expect.poll(() => panel().getByRole("alert").innerText()).toContain("The text isn't XML: it doesn't begin with \"<\".");
    // The refused text left its tab free, so this report goes into the same one.
    await paste(readFileSync(fixture("key-locks.xdl"), "utf8"));
    await expect.poll(heading).toContain("SPID 55 was the victim.");
    // The incident on screen no longer needs an analyzer.
    await expect.poll(analyzers).toBe(0);

    await panel().getByRole("button", { name: "Copy the statement" }).last().click();
    await panel().getByRole("button", { name: "Copied" }).waitFor();
    expect(await window.page.evaluate(() => navigator.clipboard.readText())).toBe("DELETE dbo.Orders WHERE Total < 0 AND Id > 3");

    // This tab already shows a report, so the dropped one opens in a tab of its own. Three reports
    // therefore lead to only two deadlock tabs.
    await drop(fixture("three-way-cycle.xml"));
    await expect.poll(heading).toContain("SPID 83, SPID 81, and SPID 82 waited for one another in a circle.");
    await expect.poll(() => window.page.locator(".tab-words > span").allTextContents()).toEqual(["Script 1", "Deadlock 1", "Deadlock 2"]);
});

test("a report that takes too long is stopped and never blocks the window", async () => {
    // Replaces the page's timers, so the limit of ten seconds can pass without a real wait.
    await window.page.clock.install();
    const slow = join(window.userData, "slow.xdl");
    // Two million attributes with different names keep the parser busy while the clock is moved.
    writeFileSync(slow, `<deadlock ${Array.from({ length: 2_000_000 }, (_, number) => `a${number}=""`).join(" ")}/>`);
    await newReport();
    await open(slow);
    await expect
        .poll(async () => {
            // The window sets its alarm only when the worker reports that it has started. One jump
            // could come before that, so each poll moves the clock again.
            await window.page.clock.runFor(10_000);
            return panel().innerText();
        })
        .toContain("slow.xdl: Parsing exceeded the 10000 ms budget.");
    await expect.poll(analyzers).toBe(0);
});

/** Arrows that cross a session or a resource, or don't connect two of them. */
const misplacedArrows = (): Promise<string[]> =>
    panel()
        .locator(".wait-graph")
        .evaluate((graph) => {
            const boxes = Array.from(graph.querySelectorAll("article"), (box) => box.getBoundingClientRect());
            // A positive margin widens the boxes and a negative one shrinks them. With 2, a point
            // on an edge counts as inside; with -1, it doesn't.
            const isIn = ({ x, y }: DOMPoint, margin: number): boolean =>
                boxes.some((box) => x > box.left - margin && x < box.right + margin && y > box.top - margin && y < box.bottom + margin);
            const corner = graph.getBoundingClientRect();
            // The paths count from the corner of the graph but the boxes from that of the
            // viewport, so the corner is added back.
            const pointAt = (path: SVGPathElement, share: number): DOMPoint => {
                const { x, y } = path.getPointAtLength(path.getTotalLength() * share);
                return new DOMPoint(x + corner.x, y + corner.y);
            };
            // The line has to start within 2 pixels of a box, and so does the head, whose path
            // begins at the tip. The line is then sampled at 41 points, none of which may lie more
            // than a pixel inside a box.
            return Array.from(
                graph.querySelectorAll(".arrows > g"),
                (arrow) => [...arrow.querySelectorAll("path")] as [line: SVGPathElement, head: SVGPathElement],
            )
                .filter(
                    ([line, head]) =>
                        !isIn(pointAt(line, 0), 2)
                        || !isIn(pointAt(head, 0), 2)
                        || [...Array(41).keys()].some((step) => isIn(pointAt(line, step / 40), -1)),
                )
                .map(([line]) => line.getAttribute("d")!);
        });

/**
 * The ids are those of the processes in the same report. Each holder and each waiter becomes one
 * arrow.
 */
const lock = (
    holders: number[],
    waiters: number[],
): string => `<keylock><owner-list>${holders.map((id) => `<owner id="${id}" mode="S"/>`).join("")}</owner-list>
    <waiter-list>${waiters.map((id) => `<waiter id="${id}" mode="X"/>`).join("")}</waiter-list></keylock>`;

test("arrows connect the boxes and cross none, whatever the window's size", async () => {
    const ids = [...Array(10).keys()];
    // Ten sessions form a ring, in which lock 0 is held by 0 and wanted by 9. That makes 20
    // arrows, and the two shared locks add 7 and 4, hence 31 below. Session 1 both holds and wants
    // the first shared lock. The input buffers grow from nothing to 81 statements, so the sessions
    // differ in their text.
    const many = `<deadlock victim="0"><process-list>${ids.map((id) => `<process id="${id}" spid="${id}"><inputbuf>${"SELECT 1; ".repeat(id * 9)}</inputbuf></process>`).join("")}</process-list>
        <resource-list>${ids.map((id) => lock([id], [(id + 9) % 10])).join("")}${lock([1, 2, 3, 7], [4, 5, 1])}${lock([0, 5, 9], [8])}</resource-list></deadlock>`;
    for (const [report, arrows] of [
        [many, 31],
        [readFileSync(fixture("key-locks.xdl"), "utf8"), 4],
    ] as const) {
        await newReport();
        await paste(report);
        await panel().locator(".wait-graph").waitFor();
        for (const [width, height] of [
            [900, 650],
            [2500, 1300],
            [1200, 3000],
        ] as const) {
            await window.page.setViewportSize({ width, height });
            // Polled, since the arrows are correct only after they have been measured again in the
            // new size.
            await expect.poll(misplacedArrows, { message: `${width} × ${height}` }).toEqual([]);
            await expect.poll(() => panel().locator(".arrows > g").count()).toBe(arrows);
        }
        // An opened box grows and pushes others away, so the arrows have to follow without a
        // change of the window.
        await panel().locator("summary").first().click();
        await expect.poll(misplacedArrows, { message: "opened" }).toEqual([]);
    }
});
