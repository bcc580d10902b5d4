import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import type { FilePlan } from "./importTypes.ts";
import type { Checked } from "./requests.ts";
import { openRowSource } from "./rowSource.ts";

/** Nobody reads a longer list. */
const mostListed = 1000;
/** The shortest time between two progress reports, in milliseconds. */
const tellEvery = 100;

/** Reads a file as an import would and reports the rows that wouldn't get into the table. */
export default job(async (plan: FilePlan, send: (checked: Checked) => Promise<void>, signal): Promise<Checked> => {
    watchParent();
    const checked: Checked = { fitting: 0, misfits: 0, listed: [] };
    let toldAt = Date.now();
    for await (const { rows, leftOut } of openRowSource(plan)) {
        checked.fitting += rows.length;
        checked.misfits += leftOut.length;
        checked.listed.push(...leftOut.slice(0, mostListed - checked.listed.length));
        if (Date.now() - toldAt > tellEvery) {
            toldAt = Date.now();
            await send(checked);
        }
        signal.throwIfAborted();
    }
    return checked;
});
