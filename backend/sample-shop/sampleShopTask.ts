/*
 * Wraps `makeSampleShop` as a job that takes one object.
 */
import { job } from "../processes/job.ts";
import { makeSampleShop } from "./sampleShop.ts";

export default job(({ path, now }: { path: string; now: number }) => makeSampleShop(path, now));
