import { job } from "../processes/job.ts";
import type { NewDatabase } from "./cloneTypes.ts";
import { removeDatabase } from "./removeDatabase.ts";

export default job((database: NewDatabase) => removeDatabase(database));
