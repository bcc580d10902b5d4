// Parses a script and prints its errors and its tree: `npm run tree -- tsql script.sql`, or `-` for standard input.
import { readFileSync } from "node:fs";
import { treeText } from "../grammars/common/treeText.ts";
import { dialects, type DialectId } from "../grammars/dialects.ts";

const [id = "", file = "-", rule] = process.argv.slice(2);
if (!Object.hasOwn(dialects, id)) {
    console.error(
        `Usage: npm run tree -- DIALECT FILE, where DIALECT is one of ${Object.keys(dialects).join(", ")} and FILE can be - for standard input.`,
    );
    process.exit(2);
}
const { parse, ruleNames } = await dialects[id as DialectId]();
const { tree, errors } = parse(readFileSync(file === "-" ? 0 : file, "utf8"), rule ? { rule } : {});
for (const { line, column, message } of errors) {
    console.log(`${line}:${column} ${message}`);
}
console.log(treeText(tree, ruleNames));
