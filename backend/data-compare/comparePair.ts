import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { EngineId } from "../../language/engines.ts";
import { decodeShape, shapeWkt } from "../exportTransforms/index.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { createResultWriter } from "../result-cache/tempSqliteCore.ts";
import { removeDatabaseFile } from "../result-cache/removeDatabaseFile.ts";
import type { Cell, EngineSession, ResultColumn } from "../sessions/engineSession.ts";
import { FIRST_VALUE, type ComparedPair, type ComparedRows, type CompareOptions, type RowSet } from "./compareTypes.ts";
import { mergeRows, UnsortedRows, type SideName } from "./mergeRows.ts";
import { describingQuery, neverNull, rowsQuery, type KeyColumn } from "./rowsQuery.ts";
import { openRowStream, type RowSource } from "./rowStream.ts";
import { sameValue } from "./sameValue.ts";
import { sortedRows } from "./sortedRows.ts";
import { commonForm, keyOrder, keyTextOf } from "./valueForm.ts";

/** A session and what speaks through it. */
export interface ComparedSide {
    engine: EngineId;
    session: EngineSession;
}

interface SideColumns {
    names: string[];
    columns: readonly ResultColumn[];
    types: CanonicalType[];
    mayBeNull: boolean[];
}

/** Some columns have no declared type, and what was guessed for them in an empty answer means nothing. */
async function learnColumns({ engine, session }: ComparedSide, rows: RowSet, names: string[]): Promise<SideColumns> {
    const { text } = rowsQuery(engine, rows, names, []);
    const asked = await openRowStream(session, describingQuery(engine, text));
    await asked.next();
    const question = "query" in rows ? undefined : neverNull[engine]?.(rows);
    const filled = new Set(question && (await askSession(session)(question)).map(([name]) => name));
    return {
        names,
        columns: asked.columns,
        types: asked.columns.map(({ type }) => engineTypes[engine].toCanonical(type)),
        mayBeNull: names.map((name) => !filled.has(name)),
    };
}

const shapeText = (engine: EngineId, { type }: ResultColumn, value: NonNullable<Cell>): string =>
    shapeWkt(decodeShape(engine, type, value));

/** Each engine has its own bytes for the same shape. */
const sameShape =
    (engines: Record<SideName, EngineId>, { target, source }: Record<SideName, ResultColumn>) =>
    (one: Cell, other: Cell): boolean => {
        try {
            return one !== null && other !== null && shapeText(engines.target, target, one) === shapeText(engines.source, source, other);
        } catch {
            return false;
        }
    };

const isFilledUp = (type: CanonicalType): boolean => type.kind === "text" && type.isFixed === true;

/** Reads both sides whole and leaves the rows that differ in a file. */
export async function comparePair(
    sides: Record<SideName, ComparedSide>,
    { target, source, columns: matched }: ComparedPair,
    options: CompareOptions,
    resultFile: string,
    met: (rows: Record<SideName, number>) => Promise<void>,
): Promise<ComparedRows> {
    const since = performance.now();
    const rowSets = { target, source };
    const [ofTarget, ofSource] = await Promise.all(
        (["target", "source"] as const).map((side) =>
            learnColumns(
                sides[side],
                rowSets[side],
                matched.map((column) => column[side]),
            ),
        ),
    );
    const known: Record<SideName, SideColumns> = { target: ofTarget!, source: ofSource! };
    const columns = matched.map(({ isKey }, at) => {
        const [one, other] = [known.target.types[at]!, known.source.types[at]!];
        const form = commonForm(one, other);
        const trims = isFilledUp(one) || isFilledUp(other);
        const engines = { target: sides.target.engine, source: sides.source.engine };
        const isShape = known.target.columns[at]!.kind === "spatial" && known.source.columns[at]!.kind === "spatial";
        return {
            same:
                isShape && engines.target !== engines.source
                    ? sameShape(engines, { target: known.target.columns[at]!, source: known.source.columns[at]! })
                    : sameValue(one, other, options),
            ...(isKey && { order: keyOrder(form, trims), keyText: keyTextOf(form, trims), form }),
        };
    });

    async function open(side: SideName, sortsHere: boolean): Promise<RowSource> {
        const { names, types, mayBeNull } = known[side];
        const key = columns.flatMap(({ form }, at): KeyColumn[] =>
            form ? [{ name: names[at]!, type: types[at]!, form, mayBeNull: mayBeNull[at]! }] : [],
        );
        const { text, isSorted } = rowsQuery(sides[side].engine, rowSets[side], names, sortsHere ? [] : key);
        const rows = await openRowStream(sides[side].session, text);
        return isSorted && !sortsHere
            ? rows
            : sortedRows(rows, (row) =>
                  columns.flatMap(({ keyText }, at) => (keyText ? [row[at] === null ? null : keyText(row[at]!)] : [])),
              );
    }

    let file = resultFile;

    /** `sortsHere` has the sides whose servers sort in an order of their own. */
    async function merge(sortsHere: ReadonlySet<SideName>): Promise<ComparedRows> {
        let failure: Error | undefined;
        const writer = createResultWriter(file, FIRST_VALUE + 2 * columns.length, {
            firstLook: 0,
            committed() {},
            failed(error) {
                failure = error;
            },
        });
        const opening = await Promise.allSettled([open("target", sortsHere.has("target")), open("source", sortsHere.has("source"))]);
        const opened = opening.flatMap((rows) => (rows.status === "fulfilled" ? rows.value : []));
        try {
            const problem = opening.find((rows) => rows.status === "rejected");
            if (problem) {
                throw problem.reason;
            }
            let number = 0;
            const counts = await mergeRows(
                opened[0]!,
                opened[1]!,
                columns,
                (kind, differing, wanted, own) => {
                    const written: Cell[] = wanted.map((value, at) => (own[at] === value ? null : (own[at] ?? null)));
                    writer.add([kind, String((number += 1)), differing.join(), ...wanted, ...written]);
                },
                async (rows) => {
                    if (failure) {
                        throw failure;
                    }
                    await met(rows);
                },
            );
            return {
                ...counts,
                columns: matched.map(({ isKey }, at) => ({
                    target: known.target.columns[at]!,
                    source: known.source.columns[at]!,
                    isKey,
                })),
                file,
                ms: performance.now() - since,
            };
        } finally {
            await Promise.all(opened.map((rows) => rows.stop()));
            writer.close();
            if (failure) {
                // oxlint-disable-next-line no-unsafe-finally -- a full disk explains whatever else went wrong
                throw failure;
            }
        }
    }

    const sortsHere = new Set<SideName>();
    for (;;) {
        try {
            return await merge(sortsHere);
        } catch (error) {
            if (!(error instanceof UnsortedRows) || sortsHere.has(error.side)) {
                throw error;
            }
            sortsHere.add(error.side);
            await removeDatabaseFile(file);
            file += "-sorted";
        }
    }
}
