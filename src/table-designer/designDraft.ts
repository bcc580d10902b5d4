// A draft of a table. All its parts refer to columns by the ids of their rows, so a column stays the same column even when it is renamed.
import { droppedName, idSign, renamedParts, type Renames } from "../../backend/table-designer/columnsInSql.ts";
import type { DesignColumn, DesignStep, TableDesign } from "../../backend/table-designer/designTypes.ts";
import { noOptions, type Check, type Column, type ForeignKey, type Index } from "../../backend/metaInfo/schemaModel.ts";
import type { EngineId } from "../../language/engines.ts";

export interface DraftRow<Part> {
    /** For an existing column, its name in the database. */
    id: string;
    /** Missing for a new part. */
    before?: Part;
    now: Part;
    isDropped?: boolean;
    /** Whether the user has moved the row. */
    isMoved?: boolean;
}

export interface Parts {
    columns: Column;
    indexes: Index;
    foreignKeys: ForeignKey;
    checks: Check;
}

export type ListName = keyof Parts;

export type Draft = { [List in ListName]: DraftRow<Parts[List]>[] } & {
    /** The table in the database; missing for a new table. */
    before?: TableDesign;
    schema: string;
    name: string;
    comment: string;
};

export const listNames = ["columns", "indexes", "foreignKeys", "checks"] as const satisfies ListName[];

export function isEqual(one: unknown, other: unknown): boolean {
    if (one === other || typeof one !== "object" || typeof other !== "object" || one === null || other === null) {
        return one === other;
    }
    const [own, others] = [Object.entries(one), new Map(Object.entries(other))];
    return own.length === others.size && own.every(([key, value]) => others.has(key) && isEqual(value, others.get(key)));
}

const newId = (): string => idSign + crypto.randomUUID().replaceAll("-", "");

/** Renames the columns that a part uses. */
function withColumns<List extends ListName>(
    engine: EngineId,
    list: List,
    part: Parts[List],
    table: TableDesign | Draft,
    renames: Renames,
): Parts[List] {
    const parts = renamedParts(engine, renames);
    const changes: { [Name in ListName]: (own: Parts[Name]) => Parts[Name] } = {
        columns: parts.column,
        indexes: parts.index,
        foreignKeys: (key) => parts.foreignKey(key, key.targetTable === table.name && key.targetSchema === table.schema),
        checks: parts.check,
    };
    return changes[list](part);
}

const rowsOf = <Part>(parts: readonly Part[], idOf: (part: Part, at: number) => string): DraftRow<Part>[] =>
    parts.map((part, at) => ({ id: idOf(part, at), before: part, now: part }));

export function draftOf(design: TableDesign): Draft {
    const { schema, name, comment } = design;
    return {
        before: design,
        schema,
        name,
        comment,
        columns: rowsOf(
            design.columns.map(({ was: _was, ...column }): Column => column),
            (column) => column.name,
        ),
        indexes: rowsOf(design.indexes, (_, at) => `${at}`),
        // Keys of both lists share a section, so their ids differ.
        foreignKeys: rowsOf(design.foreignKeys, (_, at) => `foreign ${at}`),
        checks: rowsOf(design.checks, (_, at) => `${at}`),
    };
}

export const emptyDraft = (schema: string): Draft => ({
    schema,
    name: "",
    comment: "",
    columns: [],
    indexes: [],
    foreignKeys: [],
    checks: [],
});

/** Returns the draft of a new table with the same design. */
export function asNew(draft: Draft): Draft {
    const { before: _, ...rest } = draft;
    const rowsOf = <List extends ListName>(list: List): DraftRow<Parts[List]>[] =>
        (draft[list] as DraftRow<Parts[List]>[]).flatMap((row) => (isGone(draft, list, row) ? [] : { id: row.id, now: row.now }));
    return {
        ...rest,
        columns: rowsOf("columns"),
        indexes: rowsOf("indexes"),
        foreignKeys: rowsOf("foreignKeys"),
        checks: rowsOf("checks"),
    };
}

/** Returns the current name of a column, by the id of its row. */
export const columnName = (draft: Draft, id: string): string => draft.columns.find((row) => row.id === id)?.now.name ?? id;

/** Returns the current names of the columns, by the ids of their rows. */
export function namesById({ columns }: Draft): Renames {
    const names = new Set(columns.filter(({ isDropped }) => !isDropped).map(({ now }) => now.name));
    return new Map(
        columns.flatMap(({ id, now, isDropped }) => {
            const name = !isDropped ? now.name : names.has(id) ? droppedName(id) : id;
            return name === id ? [] : [[id, name]];
        }),
    );
}

/** Returns the ids of the columns' rows, by their current names. */
export const idsByName = (draft: Draft): Renames =>
    new Map([...namesById(draft)].flatMap(([id, name]) => (name === "" ? [] : [[name, id]])));

/** Returns the dropped column that takes this index or key with it. */
export function droppedWith(draft: Draft, list: ListName, row: DraftRow<Parts[ListName]>): DraftRow<Column> | undefined {
    const named =
        list === "indexes"
            ? (row.now as Index).parts.filter(({ isExpression }) => !isExpression).map(({ column }) => column)
            : list === "foreignKeys"
              ? (row.now as ForeignKey).columns
              : [];
    return named.length === 0 ? undefined : draft.columns.find(({ id, isDropped }) => isDropped && named.includes(id));
}

export const isGone = (draft: Draft, list: ListName, row: DraftRow<Parts[ListName]>): boolean =>
    row.isDropped === true || droppedWith(draft, list, row) !== undefined;

export type ChangeKind = "new" | "deleted" | "changed";

export function changeOf(draft: Draft, list: ListName, row: DraftRow<Parts[ListName]>): ChangeKind | undefined {
    if (isGone(draft, list, row)) {
        return "deleted";
    }
    return !row.before ? "new" : row.isMoved || !isEqual(row.before, row.now) ? "changed" : undefined;
}

/** Returns the number of changes to the table. */
export function changeCount(draft: Draft): number {
    const rows = listNames.flatMap((list) => (draft[list] as DraftRow<Parts[ListName]>[]).filter((row) => changeOf(draft, list, row)));
    return rows.length + (isRenamed(draft) ? 1 : 0) + (isRecommented(draft) ? 1 : 0);
}

export const isRenamed = ({ before, name }: Draft): boolean => name !== (before?.name ?? "");
export const isRecommented = ({ before, comment }: Draft): boolean => comment !== (before?.comment ?? "");

/** Returns the table as the user wants it. */
export function designOf(draft: Draft, engine: EngineId): TableDesign {
    const { before, schema, name, comment } = draft;
    const names = namesById(draft);
    const partsOf = <List extends ListName>(list: List): Parts[List][] =>
        (draft[list] as DraftRow<Parts[List]>[])
            .filter((row) => !isGone(draft, list, row))
            .map(({ now }) => withColumns(engine, list, now, before ?? draft, names));
    return {
        ...(before ?? { kind: "table", signature: "", options: noOptions, needs: [] }),
        schema,
        name,
        comment,
        columns: draft.columns.flatMap(({ id, before: old, now, isDropped }): DesignColumn[] =>
            isDropped ? [] : [{ ...withColumns(engine, "columns", now, draft, names), ...(old && { was: id }) }],
        ),
        indexes: partsOf("indexes"),
        // If the table is renamed, its foreign keys to itself follow.
        foreignKeys: partsOf("foreignKeys").map((key) =>
            key.targetTable === before?.name && key.targetSchema === before.schema ? { ...key, targetTable: name } : key,
        ),
        checks: partsOf("checks"),
    };
}

const changeRows = <List extends ListName>(
    draft: Draft,
    list: List,
    change: (rows: DraftRow<Parts[List]>[]) => DraftRow<Parts[List]>[],
): Draft => ({ ...draft, [list]: change(draft[list] as DraftRow<Parts[List]>[]) });

/** Names the table. The foreign keys of a new table to itself follow; those of an existing one use its old name until it is saved. */
export function nameTable(draft: Draft, schema: string, name: string): Draft {
    const isOwn = ({ targetSchema, targetTable }: ForeignKey): boolean =>
        !draft.before && draft.name !== "" && targetTable === draft.name && targetSchema === draft.schema;
    return changeRows({ ...draft, schema, name }, "foreignKeys", (rows) =>
        rows.map((row) => (isOwn(row.now) ? { ...row, now: { ...row.now, targetSchema: schema, targetTable: name } } : row)),
    );
}

export const setPart = <List extends ListName>(draft: Draft, list: List, id: string, now: Parts[List]): Draft =>
    changeRows(draft, list, (rows) => rows.map((row) => (row.id === id ? { ...row, now } : row)));

/** Adds a part before the row at `place`, or at the end, and returns its id. */
export function addPart<List extends ListName>(
    draft: Draft,
    list: List,
    part: Parts[List],
    place = Infinity,
): { draft: Draft; id: string } {
    const id = newId();
    return { id, draft: changeRows(draft, list, (rows) => rows.toSpliced(place, 0, { id, now: part })) };
}

/** An existing part is marked as dropped. A new one is removed immediately, together with everything that uses it. */
export function dropPart(draft: Draft, list: ListName, id: string): Draft {
    const row = (draft[list] as DraftRow<Parts[ListName]>[]).find((other) => other.id === id);
    if (row?.before) {
        return changeRows(draft, list, (rows) => rows.map((other) => (other.id === id ? { ...other, isDropped: true } : other)));
    }
    const rest = changeRows(draft, list, (rows) => rows.filter((other) => other.id !== id));
    const uses = (part: unknown): boolean => JSON.stringify(part).includes(id.slice(idSign.length));
    const without = <List extends ListName>(list: List): DraftRow<Parts[List]>[] =>
        (rest[list] as DraftRow<Parts[List]>[]).flatMap((other) =>
            !uses(other.now) ? other : other.before ? { ...other, now: other.before } : [],
        );
    return list !== "columns"
        ? rest
        : {
              ...rest,
              columns: rest.columns.map((other) =>
                  uses(other.now.value) ? { ...other, now: { ...other.now, value: other.before?.value ?? { from: "nothing" } } } : other,
              ),
              indexes: without("indexes"),
              foreignKeys: without("foreignKeys"),
              checks: without("checks"),
          };
}

/** Existing columns are in the database's order unless the user has moved them. */
function settleOrder(draft: Draft): Draft {
    const ids = draft.columns.flatMap(({ id, before }) => (before ? id : []));
    const isAsBefore = draft.before?.columns.every(({ name }, at) => ids[at] === name) ?? true;
    return isAsBefore ? changeRows(draft, "columns", (rows) => rows.map(({ isMoved: _isMoved, ...row }) => row)) : draft;
}

export function movePart(draft: Draft, list: ListName, id: string, to: number): Draft {
    const moved = changeRows(draft, list, (rows) => {
        const from = rows.findIndex((row) => row.id === id);
        const row = rows[from]!;
        return rows.toSpliced(from, 1).toSpliced(to, 0, { ...row, ...(row.before && { isMoved: true }) });
    });
    return list === "columns" ? settleOrder(moved) : moved;
}

/** Resets a row to what is in the database. */
export function undoRow(draft: Draft, list: ListName, id: string): Draft {
    const row = (draft[list] as DraftRow<Parts[ListName]>[]).find((other) => other.id === id)!;
    const column = droppedWith(draft, list, row);
    if (column && !row.isDropped) {
        return undoRow(draft, "columns", column.id);
    }
    if (!row.before) {
        return dropPart(draft, list, id);
    }
    const { before, isMoved } = row;
    const back = changeRows(draft, list, (rows) => rows.map((other) => (other === row ? { id, before, now: before } : other)));
    if (!isMoved) {
        return back;
    }
    const order = draft.before!.columns.map(({ name }) => name);
    // Other columns may have been moved too.
    const stay = new Set(back.columns.filter((other) => !other.isMoved).map((other) => other.id));
    const behind = order.slice(0, order.indexOf(id)).findLast((name) => stay.has(name));
    const own = back.columns.find((other) => other.id === id)!;
    const rest = back.columns.filter((other) => other !== own);
    const place = behind === undefined ? 0 : rest.findIndex((other) => other.id === behind) + 1;
    return settleOrder({ ...back, columns: rest.toSpliced(place, 0, own) });
}

/** Combines two changed versions of a part. Where both have changed the same property, `mine` wins. */
function merged<Part extends object>(before: Part, mine: Part, theirs: Part): Part {
    const changed = Object.entries(mine).filter(([key, value]) => !isEqual(value, before[key as keyof Part]));
    return { ...theirs, ...Object.fromEntries(changed) };
}

/** In some engines, keys and checks have no names. */
const isSame = (one: Parts[ListName], other: Parts[ListName]): boolean => (one.name === "" ? isEqual(one, other) : one.name === other.name);

/**
 * Applies the changes of a draft to the current table. A part that another user has dropped stays dropped, unless it was changed in the
 * draft: then it becomes a new part. `done` are the statements of the draft's own save that remain in effect although a later one was
 * refused. What they dropped may only have been in the way, so it is still wanted.
 */
export function rebase(draft: Draft, design: TableDesign, engine: EngineId, done: readonly DesignStep[] = []): Draft {
    const fresh = draftOf(design);
    // The save of a new table may have created it before a later statement was refused.
    const old = draft.before ?? { ...design, columns: [], indexes: [], foreignKeys: [], checks: [] };
    const columnIds = new Map<string, string>();
    /** A column's name after these statements, by its id. */
    const nameNow = (id: string): string => done.reduce((name, { renames }) => renames?.find(({ from }) => from === name)?.to ?? name, id);
    const rebased = <List extends ListName>(list: List): DraftRow<Parts[List]>[] => {
        const mine = draft[list] as DraftRow<Parts[List]>[];
        const theirs = fresh[list] as DraftRow<Parts[List]>[];
        const named = (part: Parts[List]): Parts[List] => withColumns(engine, list, part, old, columnIds);
        const found = new Map<DraftRow<Parts[List]>, DraftRow<Parts[List]>>();
        const look = (row: DraftRow<Parts[List]>, parts: Parts[List][]): void => {
            const used = new Set(found.values());
            const fitting = parts.map(named).map((part) => theirs.find((other) => !used.has(other) && isSame(other.now, part)));
            const other = fitting.find(Boolean);
            if (other) {
                found.set(row, other);
            }
        };
        const isAmong = (parts: readonly Parts[ListName][], part: Parts[ListName]): boolean => parts.some((other) => isSame(other, part));
        const [existing, added] = [mine.filter(({ before }) => before), mine.filter(({ before }) => !before)];
        // A column that the save has renamed may have the old name of another one.
        for (const row of list === "columns" ? existing.filter(({ id }) => nameNow(id) !== id) : []) {
            look(row, [{ ...row.before!, name: nameNow(row.id) }]);
        }
        for (const row of existing.filter((own) => !found.has(own))) {
            const { before, now } = row as Required<typeof row>;
            // A new part may have taken this one's old name.
            const isRenamed =
                isAmong(
                    added.map((other) => other.now),
                    before,
                )
                && isAmong(
                    theirs.map((other) => other.now),
                    now,
                )
                && !isAmong(old[list], now);
            look(row, isRenamed ? [now] : [before, now]);
        }
        // New parts come last, since one of them may use another part's old name.
        for (const row of added) {
            look(row, [row.now]);
        }
        // The save may have added parts to which the server has given a name.
        const created = done.length > 0 ? theirs.filter((row) => !isAmong(old[list], row.now) && ![...found.values()].includes(row)) : [];
        added.filter(({ now }) => now.name === "").forEach((row, at) => created[at] && found.set(row, created[at]));
        const isLeft = (row: DraftRow<Parts[List]>): boolean =>
            done.length > 0 ? !isGone(draft, list, row) : !row.isDropped && (!row.before || !isEqual(row.before, row.now));
        const ids = new Map(mine.map((row) => [row, found.get(row)?.id ?? (row.before && isLeft(row) ? newId() : row.id)]));
        if (list === "columns") {
            ids.forEach((id, row) => columnIds.set(row.id, id));
        }
        const kept = mine.flatMap((row): DraftRow<Parts[List]>[] => {
            const { before, now, isDropped, isMoved } = row;
            const other = found.get(row);
            if (other) {
                const part = before ? merged(named(before), named(now), other.now) : now.name === "" ? other.now : named(now);
                return [{ ...other, now: part, ...(isDropped && { isDropped }), ...(isMoved && { isMoved }) }];
            }
            return isLeft(row) ? [{ id: ids.get(row)!, now: named(now) }] : [];
        });
        const used = new Set(found.values());
        theirs.forEach((row, at) => {
            if (!used.has(row)) {
                const behind = kept.findIndex(({ id }) => id === theirs[at - 1]?.id);
                kept.splice(behind < 0 && at > 0 ? kept.length : behind + 1, 0, row);
            }
        });
        return kept;
    };
    const columns = rebased("columns");
    return settleOrder({
        ...fresh,
        name: isRenamed(draft) ? draft.name : fresh.name,
        comment: isRecommented(draft) ? draft.comment : fresh.comment,
        columns,
        indexes: rebased("indexes"),
        foreignKeys: rebased("foreignKeys"),
        checks: rebased("checks"),
    });
}
