/*
 * Draws the first rows of an import file as a table whose header lets the user decide what becomes
 * of each column. The planned columns and converted cells come in as props, and the header's
 * controls don't change them directly: each control reports a partial choice, which is merged into
 * the choices in the tab's state. The new plan then arrives as props again, so for a moment the
 * state can be ahead of what is shown. Cells that don't fit and lines with the wrong number of
 * values are marked in place.
 */
import type { ReactNode } from "react";
import type { FileColumn } from "../../backend/data-import/importTypes.ts";
import type { FileSeen, PreviewCell } from "../../backend/data-import/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { formatColumnDataType } from "../pieces/formatColumnDataType.ts";
import { Icon } from "../pieces/Icon.tsx";
import type { TabProps } from "../tabs/tabKind.ts";
import { storedName } from "../table-designer/writtenNames.ts";
import { choiceOf, isNumber, isText, isTime, type PlannedColumn, type TableColumn } from "./importPlan.ts";
import type { ColumnChoice, ImportState } from "./importState.ts";

/** With more cells, each change would be slow to show. */
const mostCells = 5000;
/**
 * Keeps very wide files readable. With 10 columns there is room for 500 rows; with 1000 there
 * would be room for only 5, so 15 are shown and the limit on cells is exceeded.
 */
const leastRows = 15;

/** Returns as many of the known rows as there is room for. */
export const previewRows = ({ shown, columns }: FileSeen): FileSeen["shown"] =>
    shown.slice(0, Math.max(leastRows, Math.floor(mostCells / Math.max(1, columns.length))));

/**
 * A field that is absent means that the choice doesn't touch that setting, so an earlier decision
 * about it stays.
 */
interface EmptyChoice extends Pick<ColumnChoice, "empty" | "hasNullWord"> {
    label: string;
}

/** The possible meanings of empty values and of words such as "NULL" in a column. */
function emptyChoices({ column, guess: { hasEmpty, empty, nullWord } }: PlannedColumn): EmptyChoice[] {
    // A column that isn't imported has no values to interpret.
    if (!column) {
        return [];
    }
    const isOfTexts = isText(column.type);
    // Empty values offer a choice only in text columns that have some. Keeping the difference
    // between "" and nothing is offered only if the guess was "as written".
    const empties: [empty: FileColumn["empty"], label: string][] =
        hasEmpty && isOfTexts
            ? [
                  ...(empty === "as written" ? [["as written", 'only "" is an empty text'] as [FileColumn["empty"], string]] : []),
                  ["null", "empty is NULL"],
                  ["text", "empty is a text"],
              ]
            : [];
    // Without a word for NULL in the column, the choices say nothing about hasNullWord.
    if (nullWord === undefined) {
        return empties.map(([empty, label]) => ({ empty, label }));
    }
    // For "n/a" in a text column, the labels are "n/a is NULL" and "n/a is a text"; in a column of
    // another type, the second is "n/a doesn't fit".
    const words = [
        { hasNullWord: true, label: `${nullWord === "NULL" ? "the word" : nullWord} is NULL` },
        { hasNullWord: false, label: isOfTexts ? `${nullWord} is a text` : `${nullWord} doesn't fit` },
    ];
    // One select covers both questions, so every word is combined with every meaning of empty: 2
    // words and 3 meanings give 6 options. The combined label comes last in the object because it
    // has to replace the word's own.
    return empties.length === 0
        ? words
        : words.flatMap((word) => empties.map(([empty, label]) => ({ ...word, empty, label: `${label}, ${word.label}` })));
}

interface PreviewProps extends TabProps<ImportState> {
    engine: EngineId | undefined;
    seen: FileSeen;
    /**
     * One entry for each column shown, including those that aren't imported, which have no column
     * in their plan.
     */
    columns: readonly PlannedColumn[];
    table: readonly TableColumn[] | undefined;
    /**
     * Indexed by imported column first and by row second. Columns that are left out take no place
     * here, so an index isn't the position in the file.
     */
    preview: readonly (readonly PreviewCell[])[];
}

/**
 * Shows nothing if there is nothing to decide. Past that check the column is certain to exist,
 * because emptyChoices returns no choices without one.
 */
function EmptyValues({ planned, choose }: { planned: PlannedColumn; choose: (choice: ColumnChoice) => void }): ReactNode {
    const { column } = planned;
    const choices = emptyChoices(planned);
    if (choices.length === 0) {
        return null;
    }
    const hasNullWord = column!.nullWord !== undefined;
    // Finds the option that agrees with the plan. A setting that the option doesn't mention counts
    // as agreeing.
    const chosen = choices.findIndex(
        (choice) => (choice.empty ?? column!.empty) === column!.empty && (choice.hasNullWord ?? hasNullWord) === hasNullWord,
    );
    return (
        <select
            className="field"
            aria-label={`Empty values of ${column!.name}`}
            value={chosen}
            onChange={({ target }) => {
                // The label is only for display and mustn't get into the stored choice. What
                // remains holds just the settings that this option decides.
                const { label: _, ...choice } = choices[Number(target.value)]!;
                choose(choice);
            }}
        >
            {choices.map(({ label }, at) => (
                <option key={label} value={at}>
                    {label}
                </option>
            ))}
        </select>
    );
}

/**
 * Serves as both the text and the value of the option in the list of types; in the list of table
 * columns, the value is an empty string.
 */
const leftOut = "not imported";

/** Chooses the type of a new column, or the column of the table that receives the values. */
function Becomes({
    planned,
    table,
    engine,
    isOpen,
    choose,
}: Pick<PreviewProps, "table" | "engine"> & {
    planned: PlannedColumn;
    isOpen: boolean;
    choose: (choice: ColumnChoice) => void;
}): ReactNode {
    const { column, offered, written, guess, from } = planned;
    // Positions count from 0, but the user sees them from 1: a nameless first column is called
    // "column 1".
    const name = guess.name || `column ${from + 1}`;
    const shown = (type: string): string => (engine ? formatColumnDataType(engine, type) : type);
    // With an existing table, the question is which of its columns receives the values. Computed
    // columns aren't offered, because a database doesn't accept values for them. The empty option
    // becomes null, which leaves the column out.
    if (table) {
        return (
            <select
                className="field"
                aria-label={`Where ${name} goes`}
                value={column?.name ?? ""}
                onChange={({ target }) => choose({ into: target.value || null })}
            >
                <option value="">{leftOut}</option>
                {table
                    .filter(({ isComputed }) => !isComputed)
                    .map((other) => (
                        <option key={other.name} value={other.name}>
                            {`${other.name}  ${shown(other.written)}`}
                        </option>
                    ))}
            </select>
        );
    }
    return (
        <select
            className="field"
            aria-label={`Type of ${name}`}
            aria-invalid={isOpen}
            value={column ? written : leftOut}
            onChange={({ target }) => {
                // The option for leaving the column out isn't among the offered types, so nothing
                // is found and the choice becomes null.
                const type = offered.find((other) => other.written === target.value)?.type;
                // The undefined is written out on purpose: when the choice is merged, it replaces
                // an earlier null, which would otherwise keep the column left out.
                choose(type ? { type, into: undefined } : { into: null });
            }}
        >
            {offered.map((type) => (
                <option key={type.written} value={type.written}>
                    {shown(type.written) + (isOpen && type.written === written ? "?" : "")}
                </option>
            ))}
            <option value={leftOut}>{leftOut}</option>
        </select>
    );
}

/**
 * A cell is null, a text, or an object with the written text and the reason why it doesn't fit.
 */
function Cell({ value, isRight }: { value: PreviewCell; isRight: boolean }): ReactNode {
    // Must come before the check for objects, because typeof null is "object" too.
    if (value === null) {
        return <td className={isRight ? "null number" : "null"}>NULL</td>;
    }
    if (typeof value === "object") {
        return (
            <td className={isRight ? "wrong-cell number" : "wrong-cell"} data-hint={value.why}>
                <Icon name="failed" label={value.why} />
                {value.written}
            </td>
        );
    }
    return <td className={isRight ? "number" : undefined}>{value}</td>;
}

/** Shows the file's first rows as they will be written, and what becomes of each column. */
export function FilePreview({ state, setState, engine, seen, columns, table, preview }: PreviewProps): ReactNode {
    const { form } = seen;
    // One choice for each column of the file, at the column's position, so that choose can merge
    // by index.
    const choices = seen.columns.map((_, from) => choiceOf(state.columns, seen.columns, from));
    // Merges a partial choice into what was already chosen for the column, and notes the name of
    // the file's column with it. Columns without any choice are dropped from the state: if only
    // the second of three was changed, the state has the single key 1.
    const choose = (from: number, choice: ColumnChoice): void => {
        const all = choices.map((before, at) => (at === from ? { ...before, ...choice, of: seen.columns[at]!.name } : before));
        setState({ ...state, columns: Object.fromEntries(all.flatMap((said, at) => (Object.keys(said).length > 0 ? [[at, said]] : []))) });
    };
    // Only delimited files have an expected number of values. With a width of 3, a line of 2
    // values is shown as one wide cell that states both numbers.
    const width = form.kind === "delimited" ? form.width : undefined;
    const rows = previewRows(seen);
    const imported = columns.filter(({ column }) => column);
    // The preview skips columns that are left out, so its index has to be translated: if columns 0
    // and 2 are imported, preview[1] belongs to column 2. This requires a preview with the same
    // imported columns as the plan.
    const cellsOf = new Map(imported.map(({ from }, at) => [from, preview[at]]));
    // The row of selects for empty values appears only if at least one column needs it; the other
    // columns then get an empty header cell.
    const hasEmpties = columns.some((planned) => emptyChoices(planned).length > 0);
    return (
        <div className="scroll import-preview" data-focus tabIndex={0}>
            <table className="import-table" aria-label="The file's first rows as they will be written">
                <thead>
                    <tr>
                        <th className="line" aria-label="Line" />
                        {columns.map((planned) => {
                            const { from, guess, column } = planned;
                            return (
                                <th key={from} className={isNumber(planned) ? "number" : undefined} data-out={!column || undefined}>
                                    {table || !column ? (
                                        <span className="column-name">{guess.name || `column ${from + 1}`}</span>
                                    ) : (
                                        <input
                                            className="column-name"
                                            aria-label={`Name of column ${from + 1}`}
                                            spellCheck={false}
                                            // The plan follows a moment later. By then, the user may have typed the next letter.
                                            value={choices[from]?.into ?? column.name}
                                            onChange={({ target }) => choose(from, { into: target.value })}
                                            onBlur={({ target }) => {
                                                // Adjusted only when the user leaves the field,
                                                // since changing the name during typing would
                                                // interfere with the text. Without a known engine,
                                                // the name stays as typed.
                                                const into = engine ? storedName(engine, target.value) : target.value;
                                                if (into !== target.value) {
                                                    choose(from, { into });
                                                }
                                            }}
                                        />
                                    )}
                                </th>
                            );
                        })}
                        <th className="rest" />
                    </tr>
                    <tr>
                        <th className="line" />
                        {columns.map((planned) => {
                            const { from, guess, column } = planned;
                            // A column of dates is open while the guess has an openDate and no
                            // dayFirst is set. Its type then gets a question mark and the select
                            // is marked as invalid.
                            const isOpen =
                                column !== undefined
                                && isTime(column.type)
                                && guess.openDate !== undefined
                                && column.dayFirst === undefined;
                            return (
                                <th key={from}>
                                    <Becomes
                                        planned={planned}
                                        table={table}
                                        engine={engine}
                                        isOpen={isOpen}
                                        choose={(choice) => choose(from, choice)}
                                    />
                                </th>
                            );
                        })}
                        <th className="rest" />
                    </tr>
                    {hasEmpties && (
                        <tr>
                            <th className="line" />
                            {columns.map((planned) => (
                                <th key={planned.from}>
                                    <EmptyValues planned={planned} choose={(choice) => choose(planned.from, choice)} />
                                </th>
                            ))}
                            <th className="rest" />
                        </tr>
                    )}
                </thead>
                <tbody>
                    {rows.map(({ line, values }, row) => (
                        <tr key={line}>
                            <th className="line">{line.toLocaleString("en")}</th>
                            {width !== undefined && values.length !== width ? (
                                <td className="wrong-cell" colSpan={columns.length}>
                                    <Icon name="failed" />
                                    {`${values.length} ${values.length === 1 ? "value" : "values"}, the other lines have ${width}: ${values.join(" ")}`}
                                </td>
                            ) : (
                                columns.map((planned) => {
                                    // If there are no converted cells for this column, the file's
                                    // own text is shown instead, and a missing value as an empty
                                    // cell.
                                    const cells = cellsOf.get(planned.from);
                                    return planned.column ? (
                                        <Cell
                                            key={planned.from}
                                            value={cells ? (cells[row] ?? null) : (values[planned.from] ?? "")}
                                            isRight={isNumber(planned)}
                                        />
                                    ) : (
                                        <td key={planned.from} className="muted">
                                            {values[planned.from]}
                                        </td>
                                    );
                                })
                            )}
                            <td className="rest" />
                        </tr>
                    ))}
                </tbody>
            </table>
        </div>
    );
}
