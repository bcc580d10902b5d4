import type { EngineId } from "../../language/engines.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import { isKey, type TableDdl, type TableName } from "../ddl/tableDdl.ts";
import type { Check, Column, ForeignKey, Index, Options } from "../metaInfo/schemaModel.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { DesignColumn, DesignStep } from "./designTypes.ts";
import { droppedColumnLoss, missingValues, rewriteCost, fillsItself } from "./planSentences.ts";
import type { PlanServer } from "./planServer.ts";
import { rowsAgainst } from "./rowsAgainst.ts";
import { computesFrom, type ColumnChange, type TableChanges } from "./tableChanges.ts";

/** A part of a table that has a name of its own. */
export type NamedPart = Index | ForeignKey | Check;

/** How an engine changes a table piece by piece. The table already has its new name, unless stated otherwise. */
export interface AlterWords {
    ddl: TableDdl;
    renameTable(from: TableName, to: string): string;
    dropConstraint(part: NamedPart): string;
    dropIndex(index: Index): string;
    renamePart(from: string, part: NamedPart): string;
    dropColumn(column: Column): string[] | Promise<string[]>;
    renameColumn(from: string, to: string): string;
    /** Takes as many statements as needed, and none if only the name or the comment differs. */
    changeColumn(change: ColumnChange): Promise<DesignStep[]>;
    /** Statements that run before and after all changes of columns. */
    aroundChanges?: { first: DesignStep[]; last: DesignStep[] };
    addColumn(column: DesignColumn): string;
    /** Whether the server rewrites all rows when it adds this column. */
    writesRows(column: Column): boolean;
    addConstraint(text: string, part: NamedPart): string[];
    createIndex(index: Index): string[];
    changeOptions(before: Options, after: Options): string[];
    commentTable(before: string, after: string): string;
    commentColumn(column: string, before: string, after: string): string;
    /** Why a column can't be dropped, renamed or changed at the moment, by its old name. */
    whyNot?(column: string, does: "drop" | "rename"): string | undefined;
}

const costOfIndex = "Nobody can change rows until the index is built.";
const costOfCheck = "All rows are read to check whether they satisfy it.";

/** Returns a statement for each change in an order that works: obstacles are removed first, and parts that depend on others come last. */
export async function alterSteps(engine: EngineId, changes: TableChanges, words: AlterWords, { count }: PlanServer): Promise<DesignStep[]> {
    const { before, after, indexes, checks, foreignKeys } = changes;
    const old = pathInSql(engine, before.schema, before.name);
    const steps: DesignStep[] = [];
    const add = (texts: string | readonly string[], does: DesignStep["does"], about: string, more: Partial<DesignStep> = {}): void => {
        const all = typeof texts === "string" ? [texts] : texts;
        // Losses and costs belong to the last statement, which makes the actual change.
        steps.push(...all.map((sql, at): DesignStep => ({ sql, does, about, ...(at === all.length - 1 && more) })));
    };
    const whyNot = (column: string, does: "drop" | "rename"): Pick<DesignStep, "fails"> => {
        const fails = words.whyNot?.(column, does);
        return fails === undefined ? {} : { fails };
    };

    if (before.name !== after.name) {
        add(words.renameTable(before, after.name), "change", before.name);
    }
    for (const part of [...foreignKeys.dropped, ...checks.dropped, ...indexes.dropped.filter(isKey)]) {
        add(words.dropConstraint(part), "drop", part.name);
    }
    for (const index of indexes.dropped.filter((index) => !isKey(index))) {
        add(words.dropIndex(index), "drop", index.name);
    }
    for (const { from, part } of [...foreignKeys.renamed, ...checks.renamed, ...indexes.renamed]) {
        add(words.renamePart(from, part), "change", from);
    }
    const dropColumns = async (): Promise<void> => {
        for (const column of changes.droppedColumns) {
            const told = { ...(await droppedColumnLoss(engine, old, column, count)), ...whyNot(column.name, "drop") };
            add(await words.dropColumn(column), "drop", column.name, told);
        }
    };
    const plain = changes.addedColumns.filter(({ value }) => value.from !== "expression");
    const names = plain.map(({ name }) => name);
    /** New columns are added first if an existing one will be computed from them. */
    const needed = changes.keptColumns.some((change) => computesFrom(engine, { ...change, before: change.after }, names)) ? plain : [];
    const addColumns = async (added: readonly DesignColumn[]): Promise<void> => {
        for (const column of added) {
            const isGiven = column.nullable || column.value.from !== "nothing" || fillsItself(engine, column);
            add(words.addColumn(column), "add", column.name, {
                ...(!isGiven && (await missingValues(engine, old, undefined, count, column.name))),
                ...(words.writesRows(column) && { costs: rewriteCost }),
            });
        }
    };
    // On most servers, a table must always have a column.
    const isReplaced = engine !== "pgsql" && changes.keptColumns.length === 0;
    await (isReplaced ? addColumns(changes.addedColumns) : dropColumns());
    for (const { from, to } of changes.columnNames) {
        add(words.renameColumn(from, to), "change", from, { renames: [{ from, to }], ...whyNot(from, "rename") });
    }
    if (!isReplaced) {
        await addColumns(needed);
    }
    steps.push(...(words.aroundChanges?.first ?? []));
    for (const change of changes.keptColumns) {
        steps.push(...(await words.changeColumn(change)));
    }
    steps.push(...(words.aroundChanges?.last ?? []));
    await (isReplaced ? dropColumns() : addColumns(changes.addedColumns.filter((column) => !needed.includes(column))));
    for (const index of indexes.added) {
        const sql = isKey(index) ? words.addConstraint(words.ddl.key(index), index) : words.createIndex(index);
        add(sql, "add", index.name || index.role, { ...(await rowsAgainst(engine, changes, index, count)), costs: costOfIndex });
    }
    for (const check of checks.added) {
        add(words.addConstraint(words.ddl.check(check), check), "add", check.name || check.expression, {
            ...(await rowsAgainst(engine, changes, check, count)),
            costs: costOfCheck,
        });
    }
    for (const key of foreignKeys.added) {
        add(words.addConstraint(words.ddl.foreignKey(key), key), "add", key.name || key.targetTable, {
            ...(await rowsAgainst(engine, changes, key, count)),
            costs: costOfCheck,
        });
    }
    add(words.changeOptions(before.options, after.options), "change", before.name);
    if (before.comment !== after.comment) {
        add(words.commentTable(before.comment, after.comment), "change", before.name);
    }
    const comments = [
        ...changes.keptColumns.map((change) => ({ column: change.after, comment: change.before.comment })),
        ...changes.addedColumns.map((column) => ({ column, comment: "" })),
    ];
    for (const { column, comment } of comments.filter(({ column, comment }) => column.comment !== comment)) {
        add(words.commentColumn(column.name, comment, column.comment), "change", column.was ?? column.name);
    }
    return steps;
}

/**
 * Says which keys can't be dropped because other tables refer to them. `referring` finds the name of such a table and of its foreign key, by
 * the name of the key.
 */
export async function markNeededKeys(
    steps: readonly DesignStep[],
    { indexes }: TableChanges,
    { ask, isOnlyTable }: PlanServer,
    referring: (key: string) => Statement,
): Promise<void> {
    // A comparison of structures moves the foreign keys of other tables itself.
    for (const key of isOnlyTable ? [] : indexes.dropped.filter(isKey)) {
        const [[table, foreignKey] = []] = await ask(referring(key.name));
        const step = steps.find(({ does, about }) => does === "drop" && about === key.name);
        if (step && foreignKey !== undefined) {
            step.fails = `${String(table)} refers to this key. Drop its foreign key ${String(foreignKey)} first, and create it again afterwards, with columns of the same type.`;
        }
    }
}
