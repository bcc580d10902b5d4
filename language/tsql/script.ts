import { parseTSql } from "../../grammars/tsql/tsqlDialect.ts";
import { CheckedScript } from "../checks/checkedScript.ts";
import type { ParserText } from "../checks/parserText.ts";
import { StatementJudge, type StatementFacts } from "../checks/statementErrors.ts";
import { keywordsOf } from "../completion/keywords.ts";
import { declarationsAt, declarationsIn } from "./declarations/index.ts";
import type { ScopedDeclarations } from "./declarations/records.ts";
import { missingCommas } from "./missingCommas.ts";

interface BatchFacts extends StatementFacts {
    declarations: ScopedDeclarations;
}

const { keywords } = await keywordsOf("mssql");
const judge = new StatementJudge("tsql", "mssql", keywords, parseTSql);

function readBatch(batch: ParserText): BatchFacts {
    const text = batch.text + batch.closing;
    const { tree, errors, offsetOf } = parseTSql(text);
    const source = { text, offsetOf };
    const declarations = declarationsIn(tree, source);
    const judged = judge.judge(batch, errors);
    const mistakes = errors.length === 0 ? [...judged.errors, ...missingCommas(tree, source)] : judged.errors;
    // Names are cut from the text, and a cut may keep the whole script in memory. A copy doesn't.
    return structuredClone({ ...judged, errors: mistakes, declarations });
}

/** A T-SQL script at one moment. Its batches are what the server gets at once, so each knows nothing of the others. */
export class TSqlScript extends CheckedScript<BatchFacts> {
    public constructor(text: string, before?: TSqlScript) {
        super(text, "mssql", readBatch, before);
    }

    /** What is in scope at an offset. Inside the word GO nothing is. */
    public declarationsAt(offset: number): ScopedDeclarations {
        const batch = this.statements.find(({ statement }) => offset <= (statement.endedBy?.start ?? this.text.length));
        if (!batch || offset < batch.statement.start) {
            return { variables: [], cursors: [], tableVariables: [] };
        }
        const { start } = batch.statement;
        return moved(declarationsAt(this.factsOf(batch).declarations, offset - start), start);
    }
}

/** A copy of plain data with all its ranges put further on. */
function moved<Data>(data: Data, by: number): Data {
    if (Array.isArray(data)) {
        return data.map((item) => moved(item, by)) as Data;
    }
    if (typeof data !== "object" || data === null) {
        return data;
    }
    return Object.fromEntries(
        Object.entries(data).map(([key, value]) => [key, key === "startOffset" || key === "endOffset" ? value + by : moved(value, by)]),
    ) as Data;
}
