/*
 * Runs the benchmarks in the `bench` folder one after another, either those named on the command
 * line or the whole folder, and prints what each one's `bench` function returns.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";

export interface Measure {
    name: string;
    value: number;
    unit: string;
    /** The value to compare with, measured in the same run. It is the last release's unless `than` names another. */
    before?: number | undefined;
    than?: string;
}

const folder = join(import.meta.dirname, "bench");
const wanted = process.argv.slice(2);
const names = readdirSync(folder)
    .filter((file) => file.endsWith(".ts"))
    .map((file) => file.slice(0, -3));

for (const name of names.filter((name) => wanted.length === 0 || wanted.includes(name))) {
    const { bench } = (await import(join(folder, `${name}.ts`))) as { bench: () => Promise<Measure[]> };
    console.log(`\n${name}`);
    for (const { name: what, value, unit, before, than = "the last release" } of await bench()) {
        // With a value of 30 and 40 before, this gives "0.75 of the last release". Without
        // `before` there is no ratio.
        const ratio = before === undefined ? "" : `   ${(value / before).toFixed(2)} of ${than}`;
        console.log(`  ${what.padEnd(70)} ${value.toLocaleString("en", { maximumSignificantDigits: 4 }).padStart(12)} ${unit}${ratio}`);
    }
}
