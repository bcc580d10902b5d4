/*
 * Builds the design that a table has to reach to match its counterpart, while parts that count as
 * equal stay as this table writes them. The supplied comparison decides what is equal: checks are
 * paired first because a column may carry its check in its options, then columns are converted,
 * then indexes and foreign keys are paired. Paired parts come from the own table and unpaired ones
 * from the other, with column names in this table's spelling. Own parts without a partner are
 * missing from the result, except inherited columns.
 */
import type { EngineId } from "../../language/engines.ts";
import { isKey } from "../ddl/tableDdl.ts";
import type { Check, Column, ForeignKey, Index, Options, Table } from "../metaInfo/schemaModel.ts";
import type { DesignColumn, TableDesign } from "../table-designer/designTypes.ts";
import { isInherited, ownOptions, valueIn, type Sameness } from "./sameness.ts";

/** Engines that can name a constraint again by themselves. */
const namesItself: ReadonlySet<EngineId> = new Set(["mssql", "oracle"]);

/** The values with which MySQL resets an option. */
const withoutOption: Record<string, string> = {
    row_format: "DEFAULT",
    key_block_size: "0",
    checksum: "0",
    delay_key_write: "0",
    max_rows: "0",
    min_rows: "0",
    avg_row_length: "0",
    pack_keys: "DEFAULT",
    stats_persistent: "DEFAULT",
    stats_auto_recalc: "DEFAULT",
    stats_sample_pages: "DEFAULT",
    transactional: "DEFAULT",
    page_checksum: "DEFAULT",
    encryption: "'N'",
    compression: "'NONE'",
};

/** MariaDB stores some checks with their columns. */
const columnCheck = (column: Column | undefined, checks: readonly Check[]): string | undefined =>
    checks.find((check) => check.name === "" && check.expression === column?.options.check)?.expression;

/**
 * Returns the table as it will be once it is like the other one. Equal parts keep their own form: names made up by the server, white space,
 * and the order of columns where it can't be changed. So the plan contains only real differences.
 */
export function tableTowards(engine: EngineId, own: Table, other: Table, sameness: Sameness): TableDesign {
    const { nameOf, isSameColumn, areSameOptions, pairParts, checksOf } = sameness;
    const ownColumns = new Map(own.columns.map((column) => [nameOf(column.name), column]));
    // Columns that exist only in the other table aren't in the map, so their names pass through
    // unchanged.
    const nameHere = (name: string): string => ownColumns.get(nameOf(name))?.name ?? name;

    const checks = pairParts(checksOf(own), checksOf(other));
    function columnTowards(column: Column): DesignColumn {
        const mine = ownColumns.get(nameOf(column.name));
        // An own check that has an equal partner keeps its own text. Otherwise the other column's
        // check counts only if it found no partner.
        const check =
            columnCheck(
                mine,
                checks.same.map((pair) => pair.own),
            ) ?? columnCheck(column, checks.other);
        const withCheck = ({ options, ...rest }: Column): Column => {
            const { check: _check, ...others } = options;
            // Without a check to carry, the option is removed if the column had one. Columns that
            // never had one keep their options as they are.
            return { ...rest, options: check === undefined ? (_check === undefined ? options : others) : { ...others, check } };
        };
        if (!mine) {
            // A new column gets no `was`, whereas the columns that exist here carry their current
            // name in it.
            return withCheck(column);
        }
        if (isSameColumn(mine, column)) {
            return { ...withCheck(mine), was: mine.name };
        }
        if (isInherited(mine)) {
            // Everything else comes from the parent.
            const { nullable, comment } = column;
            const [before, after] = [valueIn(own, mine), valueIn(other, column)];
            const startsOrStops = (before.from === "expression") !== (after.from === "expression");
            // The other value is taken over only if neither or both values are expressions and at
            // least one side has a value. If a default becomes an expression, for example, the
            // column keeps its present value.
            const value = startsOrStops || (before.from === "nothing" && after.from === "nothing") ? mine.value : after;
            // Of the present options, only those that aren't the column's own stay. Its own ones
            // are replaced as a group, so one that the other column lacks disappears.
            const kept = Object.entries(mine.options).filter(([word]) => !(word in ownOptions(mine.options)));
            const options = { ...Object.fromEntries(kept), ...ownOptions(column.options) };
            return { ...mine, value, nullable, comment, options, was: mine.name };
        }
        // Everything follows the other column except the name, which may be spelled differently
        // here and still be the same name to `nameOf`.
        return { ...withCheck(column), name: mine.name, was: mine.name };
    }

    // A column that the other table inherits and this one lacks is left out, since it isn't the
    // table's own to add.
    const towards = other.columns.filter((column) => ownColumns.has(nameOf(column.name)) || !isInherited(column)).map(columnTowards);
    // Inherited columns can't be dropped here, so those that the other table lacks stay, after all
    // the others.
    const staying = own.columns.filter(
        (column) => isInherited(column) && !other.columns.some(({ name }) => nameOf(name) === nameOf(column.name)),
    );

    /** A name that the other server made up may already be in use here. */
    function ownName<Part extends Index | ForeignKey | Check>(part: Part): Part {
        // Only indexes have a `role`, and those that aren't keys keep their name even if it was
        // made up.
        const isItsOwn = namesItself.has(engine) && !part.named && (!("role" in part) || isKey(part));
        return isItsOwn ? { ...part, name: "" } : part;
    }
    const indexes = pairParts(own.indexes, other.indexes);
    const foreignKeys = pairParts(own.foreignKeys, other.foreignKeys);
    // The checks compared may include some that only columns carry. The filters on `checks` leave
    // those out of the table's list, as `columnTowards` has already dealt with them.
    return {
        ...own,
        comment: other.comment,
        options: areSameOptions(own.options, other.options) ? own.options : optionsTowards(engine, own.options, other.options),
        columns: [...towards, ...staying.map((column) => ({ ...column, was: column.name }))],
        indexes: [
            ...indexes.same.map((pair) => pair.own),
            ...indexes.other.map(ownName).map((index) => ({
                ...index,
                parts: index.parts.map((part) => (part.isExpression ? part : { ...part, column: nameHere(part.column) })),
            })),
        ],
        foreignKeys: [
            ...foreignKeys.same.map((pair) => pair.own),
            ...foreignKeys.other.map(ownName).map((key) => ({ ...key, columns: key.columns.map(nameHere) })),
        ],
        checks: [
            ...checks.same.map((pair) => pair.own).filter((check) => own.checks.includes(check)),
            ...checks.other.filter((check) => other.checks.includes(check)).map(ownName),
        ],
    };
}

function optionsTowards(engine: EngineId, own: Options, other: Options): Options {
    if (engine !== "mysql") {
        return other;
    }
    // Leaving out an option wouldn't reset it, so it is written with its neutral value:
    // `row_format` set here and absent there becomes "DEFAULT". Options without such a value are
    // simply left out.
    const gone = Object.keys(own).filter((word) => !(word in other) && word in withoutOption);
    return { ...other, ...Object.fromEntries(gone.map((word) => [word, withoutOption[word]!])) };
}
