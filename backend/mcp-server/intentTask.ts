// Determines what statements will do and which names they use. The parsers are several megabytes of code and slow at first, so the process
// is kept.
import { namesIn } from "../../language/namesInCode.ts";
import { intentOf } from "../../language/statementIntent.ts";
import { answeringTask } from "../processes/answeringProcess.ts";

const works = { intentOf, namesIn };

export type IntentWorks = typeof works;

export default answeringTask(works);
