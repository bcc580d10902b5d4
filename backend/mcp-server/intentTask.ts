// Tells what statements will do and what they name. A parser has some megabytes of code and is slow at first, so the process stays.
import { namesIn } from "../../language/namesInCode.ts";
import { intentOf } from "../../language/statementIntent.ts";
import { answeringTask } from "../processes/answeringProcess.ts";

const works = { intentOf, namesIn };

export type IntentWorks = typeof works;

export default answeringTask(works);
