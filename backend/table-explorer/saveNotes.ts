import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import type { Key } from "./changedRows.ts";

/** A row after the transaction. */
export interface LeftRow {
    name: string;
    key: Key;
    /** The row's displayed values. Undefined for a deleted row. */
    values?: (string | null)[] | undefined;
}

/** What is currently known about a save, by row name. */
export interface SaveNote {
    saved: string[];
    /** Changes that have been sent, but not confirmed. */
    sent?: {
        /** The rows that are saved in one transaction. */
        together: string[];
        /** The new rows, which could otherwise be added twice. */
        added: string[];
        /**
         * Some rows of the transaction: the new ones if their keys are known, otherwise changed or deleted ones. If the table matches them,
         * the transaction was committed.
         */
        left: LeftRow[];
        /** The server's identifier for the session. */
        session?: string | undefined;
    };
}

/** Records the current state of a save. */
export type NoteSave = (note: SaveNote) => Promise<void>;

/** Records of saves, stored on disk until the window knows their outcome. */
export class SaveNotes {
    private readonly folder: string;
    private readonly files = createTextFiles();
    private readonly running = new Map<string, Promise<unknown>>();

    public constructor(userData: string) {
        this.folder = join(userData, "saves");
    }

    /** Runs a save whose outcome can later be requested by its id. */
    public async during<Result>(id: string, save: (note: NoteSave) => Promise<Result>): Promise<Result> {
        const path = this.pathOf(id);
        const saving = save(async (note) => {
            try {
                if (note.saved.length > 0 || note.sent) {
                    mkdirSync(this.folder, { recursive: true });
                    await this.files.write(path, JSON.stringify(note));
                } else {
                    await this.files.remove(path);
                }
            } catch (error) {
                // A full disk must not prevent changes to a database.
                console.error(error);
            }
        });
        this.running.set(id, saving);
        try {
            return await saving;
        } finally {
            this.running.delete(id);
        }
    }

    /** Returns the record of a save, or undefined if nothing was saved. If the save is still running, waits for it to end. */
    public async read(id: string): Promise<SaveNote | undefined> {
        await this.running.get(id)?.catch(() => {});
        const text = await this.files.read(this.pathOf(id));
        return text === undefined ? undefined : (JSON.parse(text) as SaveNote);
    }

    public forget(id: string): Promise<void> {
        return this.files.remove(this.pathOf(id));
    }

    private pathOf(id: string): string {
        if (!/^[\da-f-]{36}$/.test(id)) {
            throw new Error(`"${id}" isn't the id of a save.`);
        }
        return join(this.folder, `${id}.json`);
    }
}
