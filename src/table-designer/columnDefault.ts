// The source of a column's values as one editable text: an expression, `counts up from 100`, or `as (price * count) stored`.
import { enclosed } from "../../backend/ddl/tableDdl.ts";
import type { Column, ColumnValue, Options } from "../../backend/metaInfo/schemaModel.ts";
import { noOptions } from "../../backend/metaInfo/schemaModel.ts";
import type { EngineId } from "../../language/engines.ts";
import { typedExpression, unwrapped } from "../../language/expressions.ts";

interface Wording {
    /** The engine's keywords for the first number and the increment; if missing, numbers always start at 1. */
    counting?: { start: string; step: string };
    /** Whether a column that counts up can refuse other values. */
    mayRefuse: boolean;
    /** The most common default values. */
    usual: string[];
    /** Beginnings for computed columns. The user fills in the empty brackets. */
    computed: string[];
}

/**
 * An engine without `counting` accepts only `counts up from 1`, and one without `mayRefuse` never
 * shows or offers the words `unless given`.
 */
const wordings: Record<EngineId, Wording> = {
    mssql: {
        counting: { start: "seed", step: "increment" },
        mayRefuse: false,
        usual: ["getdate()", "sysdatetime()", "newid()", "suser_sname()"],
        computed: ["as ()", "as () stored"],
    },
    mysql: {
        mayRefuse: false,
        usual: ["current_timestamp()", "current_timestamp() on update current_timestamp()", "uuid()"],
        computed: ["as ()", "as () stored"],
    },
    oracle: {
        counting: { start: "start with", step: "increment by" },
        mayRefuse: true,
        usual: ["SYSTIMESTAMP", "SYSDATE", "SYS_GUID()", "USER"],
        computed: ["as ()"],
    },
    pgsql: {
        counting: { start: "start with", step: "increment by" },
        mayRefuse: true,
        usual: ["now()", "CURRENT_DATE", "gen_random_uuid()", "CURRENT_USER"],
        computed: ["as () stored"],
    },
    sqlite: { mayRefuse: false, usual: ["CURRENT_TIMESTAMP", "CURRENT_DATE"], computed: ["as ()", "as () stored"] },
};

/**
 * Must match the last group of `counts`, or the text written here could not be read back.
 */
const unlessGiven = " unless given";

/**
 * The counterpart of `valueOf`: what this writes must be readable there.
 */
function valueText(engine: EngineId, value: ColumnValue): string {
    const { counting, mayRefuse } = wordings[engine];
    switch (value.from) {
        case "nothing":
            return "";
        case "default":
            return unwrapped(engine, value.expression);
        case "identity": {
            // The engine's own keywords are the keys looked up. In PostgreSQL, `start with` 100
            // and `increment by` 5 with `always` false give `counts up from 100 by 5 unless
            // given`. A missing step is left out of the text.
            const { [counting?.start ?? ""]: start = "1", [counting?.step ?? ""]: step } = value.options;
            return `counts up from ${start}${step === undefined ? "" : ` by ${step}`}${mayRefuse && !value.always ? unlessGiven : ""}`;
        }
        case "expression":
            return `as ${enclosed(engine, unwrapped(engine, value.expression))}${value.stored ? " stored" : ""}`;
    }
}

const counts = /^counts up(?: from (-?\d+))?(?: by (-?\d+))?( unless given)?$/i;
/**
 * The middle part is lazy, so a closing `stored` is captured as the keyword instead of being
 * swallowed by the expression. An expression may span several lines.
 */
const computes = /^(?:generated always )?as\b(.*?)(?:\b(stored|persisted|virtual))?$/is;

function valueOf(engine: EngineId, before: ColumnValue, text: string): ColumnValue {
    // Returning the same object keeps details the text doesn't show, such as outer brackets or
    // further options.
    if (text === valueText(engine, before)) {
        return before;
    }
    if (text === "") {
        return { from: "nothing" };
    }
    const [isCounting, start = "1", step = "1", isFree] = counts.exec(text) ?? [];
    if (isCounting !== undefined) {
        const { counting, mayRefuse } = wordings[engine];
        // `counts up from 1 by 1` still passes here, as it asks for nothing special.
        if (!counting && (start !== "1" || step !== "1")) {
            throw new Error("In this database a column can only count up from 1.");
        }
        // Options other than start and step survive a new text. A start or step of 1 isn't stored,
        // since a missing one means 1: changing `from 100 by 5` to `from 7` leaves only the start
        // of 7.
        const others = before.from === "identity" ? Object.entries(before.options) : [];
        const options: Options = Object.fromEntries([
            ...others.filter(([word]) => word !== counting?.start && word !== counting?.step),
            ...(counting && start !== "1" ? [[counting.start, start] as const] : []),
            ...(counting && step !== "1" ? [[counting.step, step] as const] : []),
        ]);
        // SQL Server's columns always count as refusing other values, MySQL's and SQLite's never
        // do, and for the others the words decide.
        const always = engine === "mssql" || (mayRefuse && isFree === undefined);
        return { from: "identity", always, options: Object.keys(options).length > 0 ? options : noOptions };
    }
    const written = typedExpression(engine, text);
    const [isComputed, behind = "", kept] = computes.exec(written) ?? [];
    if (isComputed !== undefined) {
        const expression = unwrapped(engine, behind.trim());
        if (expression === "") {
            throw new Error("The brackets are empty. Enter an expression, such as price * quantity.");
        }
        // `stored` and `persisted` mean the same here. `virtual` or no keyword gives an expression
        // that isn't stored.
        return { from: "expression", expression, stored: kept !== undefined && kept.toLowerCase() !== "virtual" };
    }
    // `2027-01-31` would be calculated as 1995. The suggestion is '20270131' for SQL Server and
    // '2027-01-31' elsewhere.
    if (/^\d{4}-\d\d-\d\d$/.test(text)) {
        throw new Error(`Without quotes, this is a subtraction. Write '${engine === "mssql" ? text.replaceAll("-", "") : text}'.`);
    }
    return { from: "default", expression: written };
}

const onUpdate = "on update";

export function defaultText(engine: EngineId, { value, options }: Column): string {
    const renewed = options[onUpdate];
    return `${valueText(engine, value)}${renewed === undefined ? "" : ` ${onUpdate} ${renewed}`}`.trim();
}

/** MySQL can also give a column a new value whenever its row changes. */
export function withDefault(engine: EngineId, column: Column, text: string): Column {
    if (text === defaultText(engine, column)) {
        return column;
    }
    // Only MySQL's texts are split. `now() on update now()` gives two parts, but `'paid on update
    // it'` stays whole, because its closing quote can't be part of the second one.
    const [, own = text, renewed] = (engine === "mysql" && /^(.*?)\s*\bon update ([\w()]+)$/is.exec(text)) || [];
    // The former option is always taken out, so deleting the words from the text also deletes the
    // option.
    const { [onUpdate]: _, ...others } = column.options;
    const options = renewed === undefined ? others : { ...others, [onUpdate]: renewed };
    return { ...column, value: valueOf(engine, column.value, own.trim()), options };
}

/**
 * `kinds` says which sources may be offered. The usual defaults are listed in any case.
 */
export function defaultChoices(engine: EngineId, kinds: readonly ColumnValue["from"][]): string[] {
    const { mayRefuse, usual, computed } = wordings[engine];
    return [
        ...(kinds.includes("identity") ? ["counts up from 1", ...(mayRefuse ? [`counts up from 1${unlessGiven}`] : [])] : []),
        ...usual,
        ...(kinds.includes("expression") ? computed : []),
    ];
}
