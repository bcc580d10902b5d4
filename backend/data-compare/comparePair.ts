/*
 * Finds how the rows of a target and a source differ, and keeps the differences in a file.
 * comparePair first asks both sides for their columns, which decide how each pair of values is
 * compared, and then waits for its turn. In its turn, it opens both sides as streams in key order
 * and merges them, so the orders of both sides must agree. If the merge meets a side whose rows
 * are out of order, the pass is repeated with that side sorted here. The sessions belong to the
 * caller, which may replace them between learning and reading.
 */
import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { EngineId } from "../../language/engines.ts";
import { decodeShape, shapeWkt } from "../exportTransforms/index.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { createResultWriter } from "../result-cache/tempSqliteCore.ts";
import { removeDatabaseFile } from "../result-cache/removeDatabaseFile.ts";
import type { Cell, EngineSession, ResultColumn } from "../sessions/engineSession.ts";
import {
    FIRST_VALUE,
    type ComparedColumn,
    type ComparedPair,
    type ComparedRows,
    type CompareCounts,
    type CompareOptions,
    type RowSet,
} from "./compareTypes.ts";
import { exactColumn, type ExactColumn } from "./exactColumn.ts";
import { mergeRows, UnsortedRows, type MergedColumn, type SideName, type WriteDifference } from "./mergeRows.ts";
import { onlyOwnRows } from "./ownRows.ts";
import { describingQuery, neverNull, rowsQuery, type KeyColumn } from "./rowsQuery.ts";
import { openRowStream, type RowSource } from "./rowStream.ts";
import { sameValue } from "./sameValue.ts";
import { sortedRows } from "./sortedRows.ts";
import { valueLoss } from "./valueLoss.ts";
import { commonForm, keyOrder, keyTextOf, type ValueForm } from "./valueForm.ts";

/** One side's session and its engine. */
export interface ComparedSide {
    engine: EngineId;
    session: EngineSession;
}

/**
 * What one side tells before its rows are read. The three lists follow the order of the matched
 * columns, so a position means the same column in each of them. `only` is passed on to rowsQuery,
 * and is empty for a query.
 */
interface SideColumns {
    names: string[];
    columns: readonly ResultColumn[];
    mayBeNull: boolean[];
    only: string;
}

/** Some columns have no declared type, and the type guessed from an empty result means nothing. */
async function learnColumns({ engine, session }: ComparedSide, rows: RowSet, names: string[]): Promise<SideColumns> {
    const { text } = rowsQuery(engine, rows, names, []);
    const asked = await openRowStream(session, describingQuery(engine, text));
    await asked.next();
    // A query gets no question, because there is no table to ask about. The set then stays empty,
    // and each column counts as one that may contain NULL. If the names are id and word and the
    // answer is id, mayBeNull becomes [false, true].
    const question = "query" in rows ? undefined : neverNull[engine]?.(rows);
    const filled = new Set(question && (await askSession(session)(question)).map(([name]) => name));
    return {
        names,
        columns: asked.columns,
        mayBeNull: names.map((name) => !filled.has(name)),
        only: "query" in rows ? "" : (await onlyOwnRows(engine, askSession(session)))(rows),
    };
}

const shapeText = (engine: EngineId, { type }: ResultColumn, value: NonNullable<Cell>): string =>
    shapeWkt(decodeShape(engine, type, value));

/** Each engine stores the same shape in different bytes. */
const sameShape =
    (engines: Record<SideName, EngineId>, { target, source }: Record<SideName, ResultColumn>) =>
    (one: Cell, other: Cell): boolean => {
        // A shape that can't be decoded counts as different, so that its row is reported instead
        // of ending the whole comparison. NULL on either side gives false before anything is
        // decoded.
        try {
            return one !== null && other !== null && shapeText(engines.target, target, one) === shapeText(engines.source, source, other);
        } catch {
            return false;
        }
    };

/** SQLite stores times as they were entered, and programs read each form in their own way. */
function comparedTypes(engines: Record<SideName, EngineId>, columns: Record<SideName, ResultColumn>): [CanonicalType, CanonicalType] {
    const own = engineTypes[engines.target].toCanonical(columns.target.type);
    const other = engineTypes[engines.source].toCanonical(columns.source.type);
    // Both types are replaced, so that equality, key order and the check for losses in pairColumn
    // all see texts.
    const areTexts = engines.target === "sqlite" && engines.source === "sqlite" && commonForm(own, other) === "time";
    return areTexts ? [{ kind: "text" }, { kind: "text" }] : [own, other];
}

const isFilledUp = (type: CanonicalType): boolean => type.kind === "text" && type.isFixed === true;

interface PairColumn extends MergedColumn {
    /** Whether the target's column would round or truncate a value. */
    loses?: ((text: string) => boolean) | undefined;
    /** Only set for columns of the key. */
    key?: { form: ValueForm; textOf: (value: NonNullable<Cell>) => string };
}

/** Decides how the values of two columns are compared. */
function pairColumn(
    engines: Record<SideName, EngineId>,
    columns: Record<SideName, ResultColumn>,
    isKey: boolean,
    options: CompareOptions,
): PairColumn {
    const [one, other] = comparedTypes(engines, columns);
    const isForeignShape = engines.target !== engines.source && columns.target.kind === "spatial" && columns.source.kind === "spatial";
    const form = commonForm(one, other);
    // One side of fixed length is enough: "ab" in a char(5) may arrive with three blanks that a
    // varchar on the other side doesn't have.
    const trims = isFilledUp(one) || isFilledUp(other);
    return {
        loses: valueLoss(engines.target, one, columns.target.codePage),
        same: isForeignShape ? sameShape(engines, columns) : sameValue(one, other, options),
        ...(isKey && { order: keyOrder(form, trims), key: { form, textOf: keyTextOf(form, trims) } }),
    };
}

/** Converts the texts of exact columns to the values that they stand for. */
function readExactly(rows: RowSource, exact: readonly (ExactColumn | undefined)[]): RowSource {
    // Keeps the positions of the columns that must be converted. If there are none, the stream is
    // returned without a wrapper.
    const read = exact.flatMap((column, at) => (column?.read ? { at, read: column.read } : []));
    return read.length === 0
        ? rows
        : {
              columns: rows.columns,
              stop: () => rows.stop(),
              async next() {
                  const block = await rows.next();
                  for (const row of block ?? []) {
                      for (const { at, read: textOf } of read) {
                          // Changes the rows in place. NULL and other values that aren't strings
                          // stay as they are.
                          row[at] = typeof row[at] === "string" ? textOf(row[at]) : row[at]!;
                      }
                  }
                  return block;
              },
          };
}

/** Reads all rows of a side in the order of their key, sorted by the server or here. */
async function openSide(
    { engine, session }: ComparedSide,
    rowSet: RowSet,
    { names, columns, mayBeNull, only }: SideColumns,
    exact: readonly (ExactColumn | undefined)[],
    paired: readonly PairColumn[],
    sortsHere: boolean,
): Promise<RowSource> {
    const key = paired.flatMap(({ key: part }, at): KeyColumn[] =>
        part
            ? [{ name: names[at]!, type: engineTypes[engine].toCanonical(columns[at]!.type), form: part.form, mayBeNull: mayBeNull[at]! }]
            : [],
    );
    // Without a key, the server isn't asked for an order, which would be wasted work if its order
    // has already turned out not to fit. If the query can't promise sorted rows, they are sorted
    // below, too.
    const { text, isSorted } = rowsQuery(engine, rowSet, names, sortsHere ? [] : key, only, exact);
    const rows = readExactly(await openRowStream(session, text), exact);
    // Uses the textOf that pairColumn made from the same form and trimming as the order for the
    // merge, so that sorting here and merging agree. NULL stays NULL and doesn't become a text.
    const keyOf = (row: readonly Cell[]): (string | null)[] =>
        paired.flatMap(({ key: part }, at) => (part ? [row[at] === null ? null : part.textOf(row[at]!)] : []));
    return isSorted && !sortsHere ? rows : sortedRows(rows, keyOf);
}

/** Merges the rows and writes the different ones to a file. Both sessions are idle when the promise settles. */
async function keepDifferences(
    sides: readonly Promise<RowSource>[],
    columns: readonly PairColumn[],
    file: string,
    met: (rows: Record<SideName, number>) => Promise<void>,
): Promise<CompareCounts & Pick<ComparedRows, "losses">> {
    const losses = columns.map(() => 0);
    let failure: Error | undefined;
    // The writer reports a failure through a callback and not where a row is added. The error is
    // kept, and thrown at the next progress call or after the file has been closed.
    const writer = createResultWriter(file, FIRST_VALUE + 2 * columns.length, {
        firstLook: 0,
        committed() {},
        failed(error) {
            failure = error;
        },
    });
    let number = 0;
    const write: WriteDifference = (kind, differing, wanted, own) => {
        // A target's value that is identical to the wanted one is stored as NULL. If the first row
        // found has the wanted values 1 and b, and the target has 1 and a, the file gets changed,
        // 1, 1, 1, b, NULL, a. The third of these is the position of the differing column, counted
        // from 0.
        const written: Cell[] = wanted.map((value, at) => (own[at] === value ? null : (own[at] ?? null)));
        writer.add([kind, String((number += 1)), differing.join(), ...wanted, ...written]);
        // Counts only values that would be written to the target: the differing ones of a changed
        // row, all of a missing row, and none of an extra row, which can only be deleted.
        for (const at of kind === "changed" ? differing : kind === "missing" ? wanted.keys() : []) {
            const value = wanted[at];
            if (typeof value === "string" && columns[at]!.loses?.(value)) {
                losses[at]! += 1;
            }
        }
    };
    let counts: CompareCounts;
    try {
        const [target, source] = await Promise.all(sides);
        counts = await mergeRows(target!, source!, columns, write, async (rows) => {
            if (failure) {
                throw failure;
            }
            await met(rows);
        });
    } finally {
        // Promise.all rejects as soon as one side fails, while the other one may still be opening.
        // So both are awaited, and each one that did open is stopped.
        for (const side of await Promise.allSettled(sides)) {
            await (side.status === "fulfilled" && side.value.stop());
        }
        writer.close();
    }
    // Closing the file writes the last rows.
    if (failure) {
        throw failure;
    }
    return { ...counts, losses };
}

/** Reads all rows of both sides and writes the different ones to a file. */
export async function comparePair(
    sides: Record<SideName, ComparedSide>,
    { target, source, columns: matched }: ComparedPair,
    options: CompareOptions,
    file: string,
    met: (rows: Record<SideName, number>) => Promise<void>,
    /** Waits until the rows of other pairs have been read. */
    inTurn: (read: () => Promise<ComparedRows>) => Promise<ComparedRows>,
): Promise<ComparedRows> {
    const since = performance.now();
    const learning = [
        learnColumns(
            sides.target,
            target,
            matched.map((column) => column.target),
        ),
        learnColumns(
            sides.source,
            source,
            matched.map((column) => column.source),
        ),
    ] as const;
    // If one side fails, the other side's session must be idle before the next pair.
    await Promise.allSettled(learning);
    const [own, theirs] = await Promise.all(learning);
    const compared = matched.map(({ isKey }, at): ComparedColumn => ({ target: own.columns[at]!, source: theirs.columns[at]!, isKey }));
    const engines = { target: sides.target.engine, source: sides.source.engine };
    const columns = compared.map((column) => pairColumn(engines, column, column.isKey, options));

    // What must be read exactly depends on the types of both columns, so each side gets its own
    // list, with the roles swapped.
    const exactOf = (side: SideName, other: SideName): (ExactColumn | undefined)[] =>
        compared.map((column) => exactColumn(engines[side], column[side].type, { engine: engines[other], type: column[other].type }));

    /** Sides whose servers sort differently, so that their rows are sorted here. */
    const sortsHere = new Set<SideName>();
    const learned = performance.now() - since;
    return inTurn(async () => {
        // Leaves out the time spent waiting for other pairs. If learning took 300 ms and the turn
        // begins at 5000 and ends at 6000, `ms` is 1300.
        const began = performance.now() - learned;
        while (true) {
            // The sessions are taken from `sides` only now, since the caller may have replaced a
            // lost one just before this turn. The target comes first because keepDifferences tells
            // the sides apart by position.
            const opening = [
                openSide(sides.target, target, own, exactOf("target", "source"), columns, sortsHere.has("target")),
                openSide(sides.source, source, theirs, exactOf("source", "target"), columns, sortsHere.has("source")),
            ];
            try {
                const counts = await keepDifferences(opening, columns, file, met);
                return { ...counts, columns: compared, file, ms: performance.now() - began };
            } catch (error) {
                // Each side gets at most one more attempt, so there are at most three passes. A
                // side that is out of order although it was sorted here ends the comparison.
                if (!(error instanceof UnsortedRows) || sortsHere.has(error.side)) {
                    throw error;
                }
                sortsHere.add(error.side);
                // The next pass starts again with the first row, so the differences found so far
                // must not stay in the file. Its writer has been closed by then.
                await removeDatabaseFile(file);
            }
        }
    });
}
