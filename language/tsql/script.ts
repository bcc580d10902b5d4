/*
 * Checks a T-SQL script batch by batch and answers which declarations are visible at an offset. A
 * batch without syntax errors is judged whole, others in parts, and both ways also look for
 * missing commas. Declarations are collected with offsets relative to their batch, kept for the
 * batch asked about last, and moved to script positions for each answer.
 */
import { parseTSql } from "../../grammars/tsql/tsqlDialect.ts";
import type { Tsql_fileContext } from "../../grammars/tsql/generated/TSqlParser.ts";
import type { ParsedScript } from "../../grammars/common/parse.ts";
import { CheckedScript } from "../checks/checkedScript.ts";
import type { ParserText } from "../checks/parserText.ts";
import { PartJudge } from "../checks/partJudge.ts";
import { partLanguages } from "../checks/partLanguages.ts";
import { readOnce } from "../checks/repeatedTexts.ts";
import { longestRead, longestWhole, StatementJudge, type Mistake, type StatementFacts } from "../checks/statementErrors.ts";
import { keywordsOf } from "../completion/keywords.ts";
import { declarationsAt, declarationsIn } from "./declarations/index.ts";
import type { ScopedDeclarations } from "./declarations/records.ts";
import { missingCommas } from "./missingCommas.ts";

/**
 * Importers of this module wait until the keywords are loaded, because the judge below needs them
 * when it is created.
 */
const { keywords } = await keywordsOf("mssql");
const commasIn = ({ tree, offsetOf }: ParsedScript, text: string): Mistake[] => missingCommas(tree, { text, offsetOf });
const whole = new StatementJudge("tsql", "mssql", keywords, parseTSql);
const parted = new PartJudge(partLanguages.mssql, parseTSql, whole, commasIn);

function readBatch(batch: ParserText): StatementFacts {
    const text = batch.text + batch.closing;
    const parsed = text.length > longestWhole ? undefined : parseTSql(text);
    // A batch longer than longestWhole has no `parsed`, so the comparison fails and it goes on to
    // be judged in parts, like one with syntax errors.
    if (parsed?.errors.length === 0) {
        const judged = whole.judge(batch, []);
        return { ...judged, errors: [...judged.errors, ...commasIn(parsed, text)] };
    }
    return parted.judge(batch);
}

const readOneBatch = readOnce("mssql", readBatch);

/** A snapshot of a T-SQL script. The server receives each batch separately, so no batch sees the declarations of another. */
export class TSqlScript extends CheckedScript {
    /**
     * Belongs to one batch at a time and is found by its text, not its place. An edit above the
     * batch therefore leaves it valid, and a new snapshot can take it over.
     */
    private declared: { text: string; declarations: ScopedDeclarations } | undefined;

    public constructor(text: string, before?: TSqlScript) {
        super(text, "mssql", readOneBatch, before);
        this.declared = before?.declared;
    }

    /** The declarations visible at an offset. There are none inside the word GO, or in a batch that is too long to be parsed. */
    public declarationsAt(offset: number): ScopedDeclarations {
        const batch = this.statements.find(({ statement }) => offset <= (statement.endedBy?.start ?? this.text.length));
        // An offset inside GO skips the batch before it and lies ahead of the start of the next
        // one, if there is one.
        if (!batch || offset < batch.statement.start || batch.written.length > longestRead) {
            return { variables: [], cursors: [], tableVariables: [] };
        }
        const { start } = batch.statement;
        return moved(declarationsAt(this.declarationsOf(batch), offset - start), start);
    }

    private declarationsOf(batch: (typeof this.statements)[number]): ScopedDeclarations {
        const readable = this.parserTextOf(batch);
        const text = readable.text + readable.closing;
        // Asking again within an unchanged batch doesn't parse it a second time.
        if (this.declared?.text !== text) {
            const { tree, offsetOf }: ParsedScript<Tsql_fileContext> = parseTSql(text);
            this.declared = { text, declarations: declarationsIn(tree, { text, offsetOf }) };
        }
        return this.declared.declarations;
    }
}

/** Copies plain data with all its ranges moved by the given offset. */
function moved<Data>(data: Data, by: number): Data {
    // Builds new arrays and objects throughout, since the data passed in stays in `declared` for
    // later answers. In a batch that starts at 20, a range from 8 to 14 becomes 28 to 34.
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
