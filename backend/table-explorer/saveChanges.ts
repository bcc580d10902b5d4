/*
 * Writes a list of edits to one table and returns the conflicts, the refused row or the saved
 * rows. `save` prepares the session, begins a transaction, compares the rows with what the user
 * saw, executes the edits, reads the rows back and commits. An edit that isn't handled with its
 * whole lot goes through `changeOrRefuse`, `change` and `changeRow`, after which `putRest` appends
 * the remainder of long files. Errors about a row arrive as `RefusedEdit` in the catch block of
 * `save`, which rolls back and decides what to report. MySQL tables without transactions take the
 * same path, but their finished rows stay, so `done` and `hasBegunRow` keep track of how far the
 * save got.
 */
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import { ChangedRows, lots, nameOf, type Key } from "./changedRows.ts";
import { withByteParameters } from "../query-engine-adapters/oracleParameters.ts";
import type { Statement } from "../sessions/engineSession.ts";
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { changeGenerators, changeText } from "./changeGenerator/index.ts";
import { changedKey, changeTogether, wholeKey } from "./changeTogether.ts";
import { keyCondition, type ChangedTable } from "./changeGenerator/changeUtils.ts";
import { filesIn, restOf, type FileValue } from "./fileValues.ts";
import { binaryParts } from "../binary-value/binaryParts.ts";
import type { FileProcess } from "../files/fileProcess.ts";
import { ownCounts } from "./ownCounts.ts";
import { hasTransactions } from "../mysqlTransactions.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { rowsToLookFor } from "./lostSave.ts";
import { begunValue, byName, type Conflict, type RowEdit, type Saved } from "./requests.ts";
import type { NoteSave } from "./saveNotes.ts";
import { ShownColumns } from "./shownColumns.ts";

/** How often progress is reported (ms). */
const tellingPause = 200;
/** How long the end of a transaction may take after the user has cancelled it (ms). */
const endPatience = 5000;

/** An edit whose result in the database is wrong and has to be rolled back. */
class RefusedEdit extends Error {
    /**
     * Set by `changeOrRefuse`. Without it, `save` can't attribute the error to a row and throws it
     * instead of returning a refusal.
     */
    row?: string;
}

/**
 * A missing or empty detail is dropped, so the message then stands alone without a trailing space.
 */
const wordsOf = (error: Error): string => [error.message, (error as Partial<StatementError>).detail].filter(Boolean).join(" ");

/** Saves changes to the rows of one table: each row exactly once, or none of them. */
export class ChangeRun {
    private readonly session: BackendSession;
    private readonly table: ChangedTable;
    private readonly files: FileProcess;
    private readonly signal: AbortSignal;
    /**
     * Records what is known at each stage, so that the outcome can still be found if the response
     * to a save is lost.
     */
    private readonly note: NoteSave;
    /**
     * Uses the same session as the changes, so its reads see what the open transaction has already
     * written.
     */
    private readonly rows: ChangedRows;
    /** Whether the current row's first statement has changed it. Others may follow. */
    private hasBegunRow = false;

    public constructor(session: BackendSession, table: ChangedTable, files: FileProcess, signal: AbortSignal, note: NoteSave) {
        this.session = session;
        this.table = table;
        this.files = files;
        this.signal = signal;
        this.note = note;
        this.rows = new ChangedRows(session, table, signal);
    }

    /**
     * Conflicts and refused rows are returned, other failures are thrown. The exception is a table
     * without transactions: once a change has stayed there, every failure is returned, along with
     * the names of the rows that stay.
     */
    public async save(given: readonly RowEdit[], told: (done: number) => void): Promise<Saved> {
        // Copies leave the caller's edits untouched. `look` asks whether a column name is `in
        // before`, which would also find inherited properties.
        const edits = given.map((edit) => ({ ...edit, values: byName(edit.values), before: byName(edit.before) }));
        const { strictly, begin, lostSession, commit, rollback } = explorerProviders[this.table.engine];
        // This has to come before `begin`. SQLite, for example, ignores a change to its foreign
        // key setting inside a transaction.
        await this.obeyForeignKeys();
        const { signal } = this;
        if (strictly) {
            await this.session.query(strictly, { signal });
        }
        // Both statements are sent in one message, since the server may be far away.
        const begun = begin && (await this.session.query([begin, lostSession?.name].filter(Boolean).join("; "), { signal }));
        // The session's name is in the last result, because `begin` comes first in the message. It
        // stays undefined if the engine has no such query or returns no row.
        const session = (begun && shownText(begun.results.at(-1)?.rows[0]?.[0] ?? null)) || undefined;
        let isCommitting = false;
        /** The completed edits, in order. */
        const done: RowEdit[] = [];
        // Declared outside the try block because the catch block looks up the failed edit in it.
        // It is empty until the comparison has succeeded, so an earlier failure is attributed to
        // no row.
        let inOrder: RowEdit[] = [];
        // Whether a rollback undoes the changes. It starts as true, so an error in the check
        // itself is handled as in a table with transactions.
        let takesBack = true;
        try {
            // In MySQL this depends on the table's storage engine: MyISAM, for example, has no
            // transactions.
            takesBack =
                this.table.engine !== "mysql"
                || (await hasTransactions((statement) => this.session.rows(statement, { signal }), this.table.name));
            if (!takesBack) {
                // MySQL servers with GTIDs only accept changes to such tables outside of transactions.
                await this.session.query(commit, { signal });
            }
            const { conflicts, storage } = await this.look(edits);
            if (conflicts.length > 0) {
                // Nothing has been changed yet, but the rollback also releases the locks from the
                // comparison.
                await this.takeBack(rollback);
                return { conflicts, rows: [] };
            }
            // The keys after the change, by row name. Deleted rows have none, so they aren't read
            // back.
            const keys = new Map<string, Key>();
            let toldAt = 0;
            // Rows are deleted first, since a new row may reuse their unique values.
            inOrder = (["delete", "update", "insert"] as const).flatMap((does) => edits.filter((edit) => edit.does === does));
            const together = inOrder.map(({ name }) => name);
            const added = inOrder.filter(({ does }) => does === "insert").map(({ name }) => name);
            if (!takesBack) {
                // Without transactions each change takes effect at once, so the note must exist
                // before the first one is sent.
                await this.note({ saved: [], sent: { together, added, left: [] } });
            }
            for (const lot of lots(inOrder)) {
                // Contains the new keys by position in the lot, or undefined if the edits have to
                // be made one by one. Tables without transactions always take the second way,
                // since it must be known which rows stay after a failure.
                const together = takesBack ? await changeTogether(this.session, this.table, lot, signal) : undefined;
                for (const [at, edit] of lot.entries()) {
                    const key = together ? together[at] : await this.changeOrRefuse(edit, storage.get(edit.name));
                    if (key) {
                        keys.set(edit.name, key);
                    }
                    done.push(edit);
                    // The edit is complete, so an error in a later one must not be reported as a
                    // partly saved row.
                    this.hasBegunRow = false;
                    // `toldAt` starts at 0, so the first edit is reported at once. Edits that
                    // finish within 200 ms of a report are skipped, and this may include the last
                    // one.
                    if (Date.now() - toldAt > tellingPause) {
                        toldAt = Date.now();
                        told(done.length);
                    }
                }
            }
            // Done before the commit, because the next note needs these rows and a failure here
            // can still be rolled back.
            const rows = await this.rows.readBack(keys);
            if (takesBack) {
                await this.note({ saved: [], sent: { together, added, left: rowsToLookFor(this.table, inOrder, keys, rows), session } });
            }
            // The last point at which cancelling prevents the save. There must be no `await`
            // between this check and the listener in `commit`: a signal that is already aborted
            // doesn't fire its event again.
            this.signal.throwIfAborted();
            isCommitting = true;
            await this.commit(commit);
            await this.note({ saved: together });
            return { conflicts: [], rows };
        } catch (error) {
            try {
                await this.takeBack(rollback);
            } catch {
                // When a commit has failed and the rollback fails too, nobody knows whether the
                // changes were saved. Throwing here also skips the note below, which would claim
                // that no row was saved. In other cases a failed rollback is ignored, since the
                // server rolls back when the session ends.
                if (isCommitting && takesBack) {
                    throw new Error(`The session was lost while the changes were being committed: ${(error as Error).message}`, {
                        cause: error,
                    });
                }
            }
            // Edits are completed in order, so their number is the index of the one that failed:
            // after three completed edits it is `inOrder[3]`. Undefined if all were completed and
            // a later step failed.
            const next = inOrder[done.length];
            const stays = takesBack ? [] : done.map(({ name }) => name);
            // If the session was lost, the response to the row's statement may be missing.
            this.hasBegunRow ||= !takesBack && next !== undefined && this.session.isLost();
            // Only a new row is unclear, as saving it again could add it twice. Changed and
            // deleted rows are compared before they are saved again.
            const isUnclear = !takesBack && this.hasBegunRow && next?.does === "insert";
            await this.note({ saved: stays, ...(isUnclear && { sent: { together: [], added: [next.name], left: [] } }) });
            // These changes can't be undone, so the window must learn which rows stay. If every
            // edit was completed, there is no `refused`, and only the values read back are
            // missing.
            if (!takesBack && (done.length > 0 || this.hasBegunRow)) {
                const why = this.signal.aborted ? "You cancelled the save" : (error as Error).message;
                const refused = next && { name: next.name, why, stays, ...(this.hasBegunRow && { isPartlySaved: true }) };
                return { conflicts: [], ...(refused && { refused }), rows: [] };
            }
            if (error instanceof RefusedEdit && error.row !== undefined) {
                return { conflicts: [], refused: { name: error.row, why: error.message }, rows: [] };
            }
            // An error reported by the server during the commit is a clear refusal, for example by
            // a deferred constraint in PostgreSQL. Any other error at that point leaves the
            // outcome open, so the message must not say that nothing was saved.
            const isRefused = !isCommitting || error instanceof StatementError;
            if (isRefused && takesBack && !this.signal.aborted && error instanceof Error) {
                // Avoids a double full stop: both "Duplicate key" and "Duplicate key." become
                // "Duplicate key. Nothing was saved."
                error.message = `${error.message.replace(/\.?$/, ".")} Nothing was saved.`;
            }
            throw error;
        }
    }

    /**
     * Commits the transaction. Cancelling doesn't interrupt the commit, because its outcome would then be unknown. It only limits how long
     * to wait for a response.
     */
    private async commit(statement: string): Promise<void> {
        let ending: NodeJS.Timeout | undefined;
        const stop = (): void => {
            // The commit is sent without a signal, so closing the session is the only way to stop
            // waiting for it.
            ending = setTimeout(() => void this.session.close(), endPatience);
        };
        this.signal.addEventListener("abort", stop);
        try {
            await this.session.query(statement);
        } finally {
            this.signal.removeEventListener("abort", stop);
            // If the response arrived in time, the timer must not close the session afterwards.
            clearTimeout(ending);
        }
    }

    /** Rolls the transaction back. If the server doesn't respond, it does so itself when the session ends. */
    private async takeBack(statement: string): Promise<void> {
        // Doesn't use `this.signal`, which may already be aborted and would then cancel the
        // rollback as well.
        await this.session.query(statement, { signal: AbortSignal.timeout(endPatience) });
    }

    /**
     * Turns the checks on where the engine has such a setting, tries them on this table, and turns
     * them off again if the server rejects the attempt.
     */
    private async obeyForeignKeys(): Promise<void> {
        const { foreignKeys } = explorerProviders[this.table.engine];
        if (foreignKeys) {
            await this.session.query(foreignKeys.on);
            try {
                await this.session.query(foreignKeys.tried(this.table.path));
            } catch (error) {
                // Only an error from the server says something about the foreign keys. Others,
                // such as a lost session, must end the save.
                if (!(error instanceof StatementError)) {
                    throw error;
                }
                // A foreign key that refers to a missing table or key would make every change fail.
                await this.session.query(foreignKeys.off);
            }
        }
    }

    /** Compares the current values with those that the user saw, and locks the rows until the transaction ends. */
    private async look(edits: readonly RowEdit[]): Promise<{ conflicts: Conflict[]; storage: Map<string, Map<string, string>> }> {
        const { engine, columns, key: keyColumns } = this.table;
        const conflicts: Conflict[] = [];
        const storage = new Map<string, Map<string, string>>();
        for (const does of ["update", "delete"] as const) {
            for (const lot of lots(edits.filter((edit) => edit.does === does))) {
                // A deleted row is compared in all columns. For updates, the columns of all edits
                // in the lot are read together: if one changes `a` and another `b`, both are read
                // for both rows, and `column.name in before` later skips the one that doesn't
                // concern a row.
                const wanted = does === "delete" ? columns : columns.filter(({ name }) => lot.some(({ before }) => name in before));
                const shownColumns = new ShownColumns(engine, wanted, keyColumns, does === "update");
                const storages = engine === "sqlite" ? wanted.map(({ name }) => `typeof(${nameInSql(engine, name)})`) : [];
                const now = await this.rows.read(
                    lot.map(({ key }) => key),
                    [...shownColumns.select, ...storages],
                    true,
                );
                for (const { name, key, before, values, seen } of lot) {
                    const row = now.get(nameOf(key));
                    // The old key no longer finds the row: it was deleted, or its key was changed.
                    if (!row) {
                        conflicts.push({ name });
                        continue;
                    }
                    const { values: shown, cut } = shownColumns.read(row);
                    const lengths = new Map(cut);
                    /** The row's current value in every form in which it may have been read: complete, and truncated if it is long. */
                    const formsOf = (at: number): (string | null)[] => {
                        const value = row[at]!;
                        const length = lengths.get(at);
                        // If fewer characters or bytes were read than the value has, the query
                        // itself truncated it, and there is no complete form.
                        const whole = length === undefined || value!.length === length ? [shownText(value)] : [];
                        const begun = length === undefined ? [] : [begunValue(shown[at]!, length)];
                        // The order matters, because a conflict passes on the first form for later
                        // comparisons. For bytes this is the truncated form, as in
                        // `RowEdit.before`; for texts it is the complete one if it was read.
                        return value instanceof Uint8Array ? [...begun, ...whole] : [...whole, ...begun];
                    };
                    const others = wanted.flatMap((column, at) => {
                        // It doesn't matter who has written the value that the user wants, perhaps in a save whose response was lost.
                        const isExpected = (): boolean =>
                            formsOf(at).some((form) => form === before[column.name] || form === values[column.name]);
                        // If an update changes "a" to "b", a current value of "a" or "b" is fine,
                        // while "c" is a conflict. A row to delete is compared with its displayed
                        // values, or not at all if these are no longer known.
                        const isOther =
                            does === "delete"
                                ? seen !== undefined && seen[columns.indexOf(column)] !== shown[at]
                                : column.name in before && !isExpected();
                        return isOther ? [[column.name, shown[at]!] as const] : [];
                    });
                    if (others.length > 0) {
                        const now = byName(Object.fromEntries(others));
                        const begun = cut.flatMap(([at, length]) => {
                            const column = wanted[at]!.name;
                            return column in now ? [[column, { length, whole: formsOf(at)[0]! }] as const] : [];
                        });
                        conflicts.push({ name, now, ...(begun.length > 0 && { cut: Object.fromEntries(begun) }) });
                    }
                    // The storage classes were selected after the shown columns. For engines other
                    // than SQLite there are none, and the map stays empty.
                    const kinds = row.slice(shownColumns.select.length);
                    storage.set(name, new Map(kinds.map((kind, at) => [wanted[at]!.name, String(kind)])));
                }
            }
        }
        return { conflicts, storage };
    }

    /**
     * Adds the row's name to errors that concern its values or its statement. Others, such as a
     * lost session, pass through unchanged, so that the row isn't blamed for them.
     */
    private async changeOrRefuse(edit: RowEdit, storage?: Map<string, string>): Promise<Key | undefined> {
        return this.change(edit, storage).catch((error: Error) => {
            const isRefusal = error instanceof StatementError || error instanceof RefusedEdit;
            throw isRefusal ? Object.assign(new RefusedEdit(wordsOf(error)), { row: edit.name }) : error;
        });
    }

    /** Fails for values that the column can't store as they are. */
    private statementOf(edit: RowEdit, storage?: Map<string, string>): Statement {
        try {
            return this.rows.statement((write) => changeText(this.table, edit, write, storage));
        } catch (error) {
            // `changeOrRefuse` recognizes only certain error classes, so a plain error has to be
            // converted to count as a refusal.
            throw new RefusedEdit((error as Error).message);
        }
    }

    /** Returns the row's new key. Undefined for a deleted row. */
    private async change(edit: RowEdit, storage?: Map<string, string>): Promise<Key | undefined> {
        const files = await filesIn(this.table, edit, this.files).catch((error: Error) => {
            throw new RefusedEdit(error.message);
        });
        // The first statement contains only the beginning of each file, as hexadecimal digits: the
        // bytes 1 and 255 become 0x01ff.
        const beginnings = files.map(({ column, beginning }) => [column.name, `0x${Buffer.from(beginning).toString("hex")}`]);
        const bytes = files.map(({ column }) => [column.name, "blob"] as const);
        // In both spreads the later entries win: the beginning replaces the file's path, and
        // "blob" replaces the storage class of the previous value.
        const key = await this.changeRow(
            { ...edit, values: byName({ ...edit.values, ...Object.fromEntries(beginnings) }) },
            storage && new Map([...storage, ...bytes]),
        );
        for (const file of files) {
            // Uses the key after the change, since the same edit may have set a new one.
            await this.putRest(file, key);
        }
        return key;
    }

    private async putRest(file: FileValue, key: Key | undefined): Promise<void> {
        const { path, size, beginning, column } = file;
        const { engine } = this.table;
        // The first statement already contained the whole file.
        if (beginning.length === size) {
            return;
        }
        if (!key) {
            throw new RefusedEdit(
                `The database didn't return the new row's key, so only the first ${beginning.length} bytes of ${path} could be written. Save the row without the file first.`,
            );
        }
        const inRow = (write: (where: string) => string): Statement =>
            this.rows.statement((value) => write(keyCondition(this.table, key, value)));
        for await (const append of restOf(file, this.table, this.files)) {
            const statement = inRow(append);
            await this.session.query(engine === "oracle" ? withByteParameters(statement) : statement, { signal: this.signal });
        }
        const length = binaryParts[engine].length(nameInSql(engine, column.name));
        const [[kept] = []] = await this.session.rows(inRow((where) => `SELECT ${length} FROM ${this.table.path} WHERE ${where}`));
        // Catches files that were cut or dropped without an error. A NULL counts as 0 bytes, and a
        // missing row gives NaN, which never equals the size.
        if (Number(kept) !== size) {
            throw new RefusedEdit(
                `${path} has ${size} bytes, but the database stored only ${Number(kept)}. The file may exceed its maximum length${engine === "mysql" ? " (max_allowed_packet)" : ""}.`,
            );
        }
    }

    private async changeRow(edit: RowEdit, storage?: Map<string, string>): Promise<Key | undefined> {
        const { engine, key } = this.table;
        // A NULL doesn't show which storage class the new value should have.
        const kept = storage && new Map([...storage].filter(([, kind]) => kind !== "null"));
        const { text, ...values } = this.statementOf(edit, kept);
        const isInsert = edit.does === "insert";
        // For some engines, a query appended to the statement counts the changed rows, and its
        // answer is the last result. For new rows and other engines, the session's own count is
        // used.
        const ownCount = isInsert ? undefined : ownCounts[engine];
        const { changed, results } = await this.session.query({ text: text + (ownCount?.asked ?? ""), ...values }, { signal: this.signal });
        const count = ownCount ? ownCount.count(results.at(-1)?.rows ?? []) : changed;
        this.hasBegunRow = count > 0;
        // Triggers may return rows of their own before the new key.
        const given = results.at(-1)?.rows[0]?.map(shownText);
        if (isInsert) {
            return this.newKey(edit, given, count);
        }
        // The key identifies one row, so any other number means that something interfered. The
        // error makes `save` roll back.
        if (count !== 1) {
            const what = key.map(({ name }, at) => `${name} ${edit.key[at]}`).join(", ");
            throw new RefusedEdit(
                count === 0
                    ? `The row with ${what} wasn't changed: a trigger or a rule of the database prevented it.`
                    : `The statement for ${what} would have changed ${count} rows instead of one.`,
            );
        }
        return changedKey(this.table, edit);
    }

    private async newKey(edit: RowEdit, given: (string | null)[] | undefined, count: number): Promise<Key | undefined> {
        const { engine, key } = this.table;
        const { lastKey } = changeGenerators[engine] as { lastKey?: string };
        // Key columns that the database has to fill in: without a value, or with NULL. With a key
        // of `a` and `b` and an edit that sets only `a`, this is `b`.
        const missing = key.filter(({ name }) => (edit.values[name] ?? null) === null);
        // SQL Server's count may include rows changed by triggers, or be missing. So the new row is looked up instead.
        const isSought = engine === "mssql" && missing.length === 0;
        // With a complete key, the row can be looked up by the values just written. The size is 1
        // if it exists and 0 if, for example, a trigger prevented it.
        const rows = isSought ? (await this.rows.read([key.map(({ name }) => edit.values[name]!)], [], false)).size : count;
        // A returned key shows that a row was added, so the count matters only without one. The
        // result of the lookup is checked in either case.
        if ((isSought || !given) && rows !== 1) {
            throw new RefusedEdit(`Adding one row resulted in ${rows} rows, because of a trigger or a rule of the database.`);
        }
        if (given?.length === key.length && (engine === "pgsql" || engine === "sqlite")) {
            return given;
        }
        // `lastKey` is only needed if the database generated part of the key. It must run in this
        // session before another row is added. `wholeKey` then combines the answer with the values
        // from the edit.
        const told = missing.length > 0 && lastKey ? (await this.session.rows(lastKey))[0]!.map(shownText) : (given ?? []);
        return wholeKey(this.table, edit, told);
    }
}
