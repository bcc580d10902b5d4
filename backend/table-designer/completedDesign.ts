import { isDeepStrictEqual } from "node:util";
import type { EngineId } from "../../language/engines.ts";
import { shortName } from "../../language/sqlNames.ts";
import { isKey } from "../ddl/tableDdl.ts";
import type { Column, Index } from "../metaInfo/schemaModel.ts";
import type { DesignColumn, TableDesign } from "./designTypes.ts";

const primaryKey = ({ indexes }: TableDesign): string[] =>
    indexes.find(({ role }) => role === "primary key")?.parts.map(({ column }) => column) ?? [];

/** Fills in what the user has left open, since not all servers would do that themselves. */
export function completedDesign(engine: EngineId, before: TableDesign | undefined, design: TableDesign): TableDesign {
    const { columns, indexes } = engine === "sqlite" || engine === "mysql" ? withCountingKey(engine, before, design) : design;
    const key = primaryKey({ ...design, indexes });
    const isRequired = ({ name, value }: Column): boolean => engine !== "sqlite" && (value.from === "identity" || key.includes(name));
    const taken = new Set([...(before?.indexes ?? []), ...indexes].map(({ name }) => name.toLowerCase()));
    const freeName = (parts: Index["parts"]): string => {
        const words = [design.name, ...parts.map(({ column, isExpression }) => (isExpression ? "by" : column)), "idx"];
        const joined = words.join("_");
        const wanted = shortName(engine === "oracle" ? joined.toUpperCase() : joined);
        let name = wanted;
        for (let number = 2; taken.has(name.toLowerCase()); number++) {
            name = `${wanted}_${number}`;
        }
        taken.add(name.toLowerCase());
        return name;
    };
    return {
        ...design,
        columns: columns.map((column) => completedColumn(engine, before, isRequired(column) ? { ...column, nullable: false } : column)),
        indexes: withOneClustered(engine, indexes).map((index) =>
            index.name === "" && !isKey(index) ? { ...index, name: freeName(index.parts), named: true } : index,
        ),
    };
}

/** In SQL Server, a table can be stored in the order of one index only. By default, that is the primary key. */
function withOneClustered(engine: EngineId, indexes: readonly Index[]): Index[] {
    const hasOther =
        engine === "mssql" && indexes.some(({ role, options }) => role !== "primary key" && /^clustered/i.test(options.using ?? ""));
    return indexes.map((index) =>
        hasOther && index.role === "primary key" ? { ...index, options: { ...index.options, using: "nonclustered" } } : index,
    );
}

/** Types whose values contain no letters. */
const withoutLetters =
    /^(?:(?:big|small|tiny|medium)?(?:int|serial)|integer|decimal|numeric|number|real|float|double|date|time|bool|uuid|bytea|(?:var)?binary|(?:tiny|medium|long)?blob|bit|money|year|json|inet|interval)/i;

/** In MySQL, the current time as a default must have as many digits as the column. */
function withDigitsOf(type: string, expression: string): string {
    const [isMoment, digits = ""] = /^(?:datetime|timestamp)(?:\((\d)\))?$/i.exec(type) ?? [];
    const [, word = "", own = ""] = /^(current_timestamp|now|localtime(?:stamp)?)(?:\((\d?)\))?$/i.exec(expression) ?? [];
    return isMoment === undefined || word === "" || (own || "0") === (digits || "0") ? expression : `${word}(${digits})`;
}

function withCurrentTime(before: Column | undefined, column: DesignColumn): DesignColumn {
    const { type, value, options } = column;
    const renewed = options["on update"];
    const isOther = type !== before?.type || !isDeepStrictEqual(value, before.value) || renewed !== before.options["on update"];
    return isOther
        ? {
              ...column,
              ...(value.from === "default" && { value: { ...value, expression: withDigitsOf(type, value.expression) } }),
              ...(renewed !== undefined && { options: { ...options, "on update": withDigitsOf(type, renewed) } }),
          }
        : column;
}

/**
 * In SQL Server, a type without its size has a very small one: "decimal" has no decimal places, and "varchar" has room for one letter. The
 * statements show that.
 */
const withOwnSize = (type: string): string =>
    type.replace(/^(?:decimal|numeric)$/i, "$&(18,0)").replace(/^(?:n?(?:var)?char|(?:var)?binary)$/i, "$&(1)");

function completedColumn(engine: EngineId, before: TableDesign | undefined, given: DesignColumn): DesignColumn {
    const old = before?.columns.find(({ name }) => name === given.was);
    const column =
        engine === "mysql" ? withCurrentTime(old, given) : engine === "mssql" ? { ...given, type: withOwnSize(given.type) } : given;
    const { type, value, options } = column;
    if (engine === "sqlite" && value.from === "identity" && type.toUpperCase() !== "INTEGER") {
        // Only a column with this exact type can be numbered automatically.
        return { ...column, type: "INTEGER" };
    }
    const { collate, "character set": characterSet, ...others } = options;
    return type !== old?.type && (collate ?? characterSet) !== undefined && withoutLetters.test(type)
        ? { ...column, options: others }
        : column;
}

/** In these engines, an automatically numbered column must be a key; in SQLite, it must be the table's primary key. */
function withCountingKey(
    engine: "mysql" | "sqlite",
    before: TableDesign | undefined,
    design: TableDesign,
): Pick<TableDesign, "columns" | "indexes"> {
    const { columns, indexes } = design;
    const counting = columns.find(({ value }) => value.from === "identity");
    const key = primaryKey(design);
    const isServed = engine === "sqlite" ? key.join() === counting?.name : indexes.some(({ parts }) => parts[0]?.column === counting?.name);
    if (!counting || isServed) {
        return design;
    }
    const counted = before?.columns.some(({ name, value }) => name === counting.was && value.from === "identity") ?? false;
    if (counted && engine === "sqlite") {
        // Dropping the key also ends the automatic numbering.
        const still = (column: DesignColumn): DesignColumn => (column === counting ? { ...column, value: { from: "nothing" } } : column);
        return { columns: columns.map(still), indexes };
    }
    if (counted || key.length > 0) {
        throw new Error(
            `${counting.name} can only count up if it is ${engine === "sqlite" ? "the only column of the primary key" : "the first column of a key"}.`,
        );
    }
    const own: Index = {
        name: engine === "mysql" ? "PRIMARY" : "",
        named: false,
        role: "primary key",
        parts: [{ column: counting.name, isExpression: false, descending: false, options: {} }],
        options: {},
    };
    return { columns, indexes: [...indexes, own] };
}
