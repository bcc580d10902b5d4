/*
 * Feeds deadlock reports, read from fixtures or built as XML strings, through the analyzer and the
 * drawing code and checks the resulting pictures. The path is report text, analysis, one incident,
 * picture; sketch then reduces the picture to names and arrow strings, so that a whole layout can
 * be compared with a short literal. Small generators write the XML for rings of sessions and for
 * lists of owners and waiters.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { analyzeDeadlockReport } from "./analyzer.ts";
import { drawIncident, type DeadlockPicture, type PictureNode } from "./picture.ts";

const fixture = (name: string): string => readFileSync(new URL(`fixtures/${name}`, import.meta.url), "utf8");

function draw(xml: string, incident = 0): DeadlockPicture {
    const analysis = analyzeDeadlockReport(xml);
    if (!analysis.ok) {
        throw new Error(analysis.error.message);
    }
    return drawIncident(analysis.report.incidents[incident]!);
}

/** The name of a session, or of a resource in angle brackets. */
const nameOf = (node: PictureNode): string => ("label" in node ? node.label : `<${node.name}>`);

/** The columns and the arrows with their directions. Arrows in the cycle have a double line. */
function sketch({ left, middle, right, locks }: DeadlockPicture): { columns: string[]; arrows: string[] } {
    return {
        columns: [left, middle, right].map((column: PictureNode[]) => column.map(nameOf).join(", ")),
        arrows: locks.map(({ session, resource, role, mode, isInCycle }) => {
            // A lock with mode U becomes "=U>" in the cycle and "-U>" outside it; without a mode
            // it is "=>" or "->".
            const line = `${isInCycle ? "=" : "-"}${mode}>`;
            return role === "waiter" ? `${nameOf(session)} ${line} ${nameOf(resource)}` : `${nameOf(resource)} ${line} ${nameOf(session)}`;
        }),
    };
}

/** Each process holds its own lock and waits for that of the next one. */
function ring(size: number): string {
    const numbers = [...Array(size).keys()];
    // Adding size keeps the index from going negative: in a ring of 6, lock 0 is awaited by
    // process (0 + 6 - 1) % 6 = 5. Process 0 is the victim, and victims are tried first as the
    // start of a cycle, so the drawn order is predictable.
    return `<deadlock victim="p0"><process-list>${numbers.map((n) => `<process id="p${n}" spid="${n}"/>`).join("")}</process-list>
        <resource-list>${numbers
            .map(
                (n) => `<keylock objectname="t${n}" id="l${n}"><owner-list><owner id="p${n}" mode="X"/></owner-list>
        <waiter-list><waiter id="p${(n + size - 1) % size}" mode="U"/></waiter-list></keylock>`,
            )
            .join("")}</resource-list></deadlock>`;
}

test("two sessions are drawn on either side of the locked resources", () => {
    const picture = draw(fixture("key-locks.xdl"));
    expect(picture.summary).toBe("SPID 55 and SPID 61 waited for each other. SPID 55 was the victim.");
    // The victim, SPID 55, starts the cycle at the upper left. Customers precedes Orders because
    // SPID 55 is waiting for it.
    expect(sketch(picture)).toEqual({
        columns: ["SPID 55", "<Shop.dbo.Customers>, <Shop.dbo.Orders>", "SPID 61"],
        arrows: [
            "SPID 55 =U> <Shop.dbo.Customers>",
            "<Shop.dbo.Customers> =X> SPID 61",
            "SPID 61 =X> <Shop.dbo.Orders>",
            "<Shop.dbo.Orders> =X> SPID 55",
        ],
    });
    expect(picture.left[0]).toMatchObject({
        isVictim: true,
        place: "Shop.dbo.CancelOrder, line 7",
        batch: "EXEC dbo.CancelOrder @order = 17",
        callers: [],
    });
});

test("a larger cycle runs clockwise, with the locks between neighbours", () => {
    const picture = draw(ring(6));
    expect(picture.summary).toBe("6 sessions waited for one another in a circle. SPID 0 was the victim.");
    // The cycle is split at floor(6 / 2) = 3: sessions 1 to 3 go down the right, while 5 and 4
    // follow 0 on the left. Locks t1 and t4 join the two sides and go into the middle; the other
    // four stand between neighbours in a column.
    expect(sketch(picture).columns).toEqual(["SPID 0, <t0>, SPID 5, <t5>, SPID 4", "<t1>, <t4>", "SPID 1, <t2>, SPID 2, <t3>, SPID 3"]);
});

const both = (role: string, mode: string): string =>
    `<${role}-list><${role} id="a" mode="${mode}"/><${role} id="b" mode="${mode}"/></${role}-list>`;

test("two sessions that both want a stronger lock on the same resource", () => {
    const picture = draw(`<deadlock victim="b"><process-list><process id="a"/><process id="b"/></process-list>
        <resource-list><keylock id="k">${both("owner", "S")}${both("waiter", "X")}</keylock></resource-list></deadlock>`);
    // Both sessions own and await the same resource, so the cycle has to pair each wait with the
    // other session's hold, not with its own.
    expect(sketch(picture)).toEqual({ columns: ["b", "<k>", "a"], arrows: ["b =X> <k>", "<k> =S> a", "a =X> <k>", "<k> =S> b"] });
});

test("documented: a resource without a table is named by its attributes, and a session that converts a lock keeps its old mode", () => {
    const picture = draw(`<deadlock victim="b"><process-list><process id="a"/><process id="b"/></process-list><resource-list>
        <xactlock id="lock1"><UnderlyingResource><keylock objectname="Shop.dbo.Orders" indexname="PK_Orders"/></UnderlyingResource>
            <owner-list><owner id="a" mode="X"/></owner-list><waiter-list><waiter id="b" mode="S"/></waiter-list></xactlock>
        <applicationlock id="lock2" hash="0a1b"><owner-list><owner id="b" mode="S"/><owner id="a" mode="IX" requestType="convert"/></owner-list>
            <waiter-list><waiter id="a" mode="IX" requestType="convert"/></waiter-list></applicationlock></resource-list></deadlock>`);
    expect(picture.middle.map(({ name, kind }) => [name, kind])).toEqual([
        ["Shop.dbo.Orders", "Transaction lock, PK_Orders"],
        ["0a1b", "Application lock"],
    ]);
    // Session a is listed as an owner with the IX mode that it is still requesting. The cycle runs
    // through b's S lock instead, so this entry gets no arrow.
    expect(sketch(picture).arrows).not.toContain("<0a1b> -IX> a");
});

test("a parallel exchange has a cycle, too, and uninvolved sessions are drawn below", () => {
    const { columns, arrows } = sketch(draw(fixture("parallel-exchange.xml")));
    expect(columns[1]).toBe("<e_waitPipeGetRow>, <e_waitPipeNewRow>, <Unknown resource>, <scheduler1f0>");
    // An arrow contains "=>" if its lock is in the cycle and has no mode, so this checks both for
    // the first four.
    expect(arrows.map((arrow) => arrow.includes("=>"))).toEqual([true, true, true, true, false]);
});

const all = (role: string, mode: string): string =>
    `<${role}-list>${[1, 2, 3, 4].map((id) => `<${role} id="p${id}" mode="${mode}"/>`).join("")}</${role}-list>`;

test("the wait of every victim is described, in the cycle or not", () => {
    const picture = draw(`<deadlock><victim-list><victimProcess id="p1"/><victimProcess id="p3"/><victimProcess id="p4"/></victim-list>
        <process-list>${[1, 2, 3, 4].map((id) => `<process id="p${id}" spid="10${id}"/>`).join("")}</process-list>
        <resource-list><keylock id="k">${all("owner", "S")}${all("waiter", "X")}</keylock></resource-list></deadlock>`);
    // The cycle joins the first victim, 101, with 102. Victims 103 and 104 wait for holders that
    // include those two, hence the second sentence; 102 is not a victim and is absent from the
    // third.
    expect(picture.summary).toBe(
        "SPID 101 and SPID 102 waited for each other. SPID 103 and SPID 104 waited for them, too. SPID 101, SPID 103, and SPID 104 were the victims.",
    );
});

test("a process that only appears in a lock is drawn", () => {
    const picture = draw(fixture("rid-and-page-locks.xdl"), 1);
    expect(picture.summary).toBe("The report shows no circle of waiting sessions. SPID 70 waited for processB. SPID 70 was the victim.");
    // Without a cycle, sessions are dealt out alternately, starting on the left. The label
    // processB is the bare ID, as no process element describes it.
    expect(sketch(picture)).toEqual({
        columns: ["SPID 70", "<page 1:88>", "processB"],
        arrows: ["<page 1:88> -S> processB", "SPID 70 -IX> <page 1:88>"],
    });
});

test("a picture stays small, however large the incident", () => {
    // The victim waits for lock 1, which therefore is among the 80 resources shown, so its long
    // name has to be clipped and isn't merely left out.
    const picture = draw(ring(3000).replace('objectname="t1"', `objectname="${"t".repeat(100_000)}"`));
    expect(picture.summary).toMatch(/^3,000 sessions /);
    expect(picture.warnings).toContain("Only 80 of 3,000 sessions are shown.");
    // The raw XML is blanked because it has no length limit.
    expect(JSON.stringify({ ...picture, rawXml: "" }).length).toBeLessThan(200_000);
});
