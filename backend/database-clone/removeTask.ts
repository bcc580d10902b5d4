/*
 * Wraps `removeDatabase` as a job that takes one removal order.
 */
import { job } from "../processes/job.ts";
import { removeDatabase, type RemovalOrder } from "./removeDatabase.ts";

export default job((database: RemovalOrder) => removeDatabase(database));
