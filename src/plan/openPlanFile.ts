/*
 * Reads a plan from a file, either one handed over by the page or one chosen in a dialog, and puts
 * it in a tab. Both ways end in the same decision about whether the given tab is reused or a new
 * one is opened. Failures while reading are shown as messages and leave the tab's plan as it was.
 */
import { sniffReportEncoding } from "../deadlock/reportInput.ts";
import { chooseFile } from "../files/chooseFile.ts";
import { fileRequests } from "../files/fileRequests.ts";
import { nameOfPath } from "../files/paths.ts";
import { tell } from "../pieces/toasts.tsx";
import { looksLikePlan } from "./looksLikePlan.ts";
import { longestPlan } from "./plan.ts";
import { openPlans, planOf, setPlans } from "./planStore.ts";
import type { PlanState } from "./planTab.tsx";

/** Shows a plan in the given tab, or in a new one if that tab already has a plan. */
function show(id: string, { source: before, view }: PlanState, raw: string, source: string): void {
    const next = { source, origin: "file", at: Date.now() } as const;
    const { reading } = planOf(id) ?? {};
    // A tab whose last text was refused counts as empty. The text isn't checked here, so a wrong
    // one is refused in the tab itself; a tab that has a plan, or is still reading one, is never
    // overwritten.
    if (before === "" || (reading && "refusal" in reading)) {
        setPlans(id, { ...next, view }, [{ raw }]);
    } else if (looksLikePlan(raw)) {
        openPlans([{ raw }], next);
    } else {
        tell(`${source}: this isn't an execution plan.`, { failed: true });
    }
}

async function readGiven(file: File): Promise<string> {
    // A character takes up to four bytes.
    if (file.size > 4 * longestPlan) {
        // Thrown before the content is loaded. The text has no capital or full stop because
        // takePlanFile puts it in the middle of a sentence.
        throw new Error(
            `it has ${file.size.toLocaleString("en")} bytes, and a plan may have ${longestPlan.toLocaleString("en")} characters`,
        );
    }
    const bytes = new Uint8Array(await file.arrayBuffer());
    const { encoding, offset } = sniffReportEncoding(bytes);
    // TextDecoder has no encoding called "utf-8-bom" and would throw a RangeError.
    return new TextDecoder(encoding === "utf-8-bom" ? "utf-8" : encoding).decode(bytes.subarray(offset));
}

/** Opens a dropped or pasted plan. */
export async function takePlanFile(id: string, state: PlanState, file: File): Promise<void> {
    try {
        show(id, state, await readGiven(file), file.name);
    } catch (error) {
        tell(`${file.name} could not be read: ${(error as Error).message}.`, { failed: true });
    }
}

export async function choosePlanFile(id: string, state: PlanState): Promise<void> {
    const chosen = await chooseFile({ title: "Open an execution plan", verb: "Open" });
    if (chosen) {
        try {
            const { text } = await fileRequests.readText(chosen.path);
            show(id, state, text, nameOfPath(chosen.path));
        } catch (error) {
            tell((error as Error).message, { failed: true });
        }
    }
}
