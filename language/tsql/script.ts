import type { ScriptError } from "../../grammars/common/parse.ts";
import { parseTSql } from "../../grammars/tsql/tsqlDialect.ts";
import { placedErrors } from "../placedErrors.ts";
import { batchSpans } from "./batchSpans.ts";
import { declarationsAt, declarationsIn } from "./declarations/index.ts";
import type { ScopedDeclarations } from "./declarations/records.ts";

/** What a batch says of itself, wherever it stands: all positions count from its start. */
interface BatchFacts {
    errors: ScriptError[];
    declarations: ScopedDeclarations;
}

interface Batch {
    start: number;
    text: string;
    /** Missing until somebody asks. */
    facts: BatchFacts | undefined;
}

function factsOf(batch: Batch): BatchFacts {
    if (!batch.facts) {
        const { tree, errors, offsetOf } = parseTSql(batch.text);
        const declarations = declarationsIn(tree, { text: batch.text, offsetOf });
        // Names are cut from the text, and a cut may keep the whole script in memory. A copy doesn't.
        batch.facts = structuredClone({ errors, declarations });
    }
    return batch.facts;
}

/**
 * A T-SQL script at one moment. Each batch is parsed on its own, and only when somebody asks about it. One that stood
 * in the script before the last change, at whatever place, is not parsed again.
 */
export class TSqlScript {
    private readonly text: string;
    private readonly batches: Batch[];

    public constructor(text: string, before?: TSqlScript) {
        const known = new Map(before?.batches.map(({ text, facts }) => [text, facts]));
        this.text = text;
        this.batches = batchSpans(text).map(({ start, end }) => {
            const own = text.slice(start, end);
            return { start, text: own, facts: known.get(own) };
        });
    }

    /** All syntax errors. Pauses after each batch, since a whole script may take long. */
    public *errors(): Generator<undefined, ScriptError[]> {
        for (const batch of this.batches) {
            factsOf(batch);
            yield;
        }
        return placedErrors(
            this.text,
            this.batches.map((batch) => ({ start: batch.start, errors: factsOf(batch).errors })),
        );
    }

    /** What is in scope at an offset. Inside the word GO nothing is. */
    public declarationsAt(offset: number): ScopedDeclarations {
        const batch = this.batches.find(({ start, text }) => start <= offset && offset <= start + text.length);
        return batch
            ? moved(declarationsAt(factsOf(batch).declarations, offset - batch.start), batch.start)
            : { variables: [], cursors: [], tableVariables: [] };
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
