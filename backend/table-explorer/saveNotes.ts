import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import type { Key } from "./changedRows.ts";

/** A row as a transaction leaves it. */
export interface LeftRow {
    name: string;
    key: Key;
    /** As it is shown; nothing for a row that is gone. */
    values?: (string | null)[] | undefined;
}

/** What is known of a save at a moment, by the names of the rows. */
export interface SaveNote {
    saved: string[];
    /** Changes that have been sent, and perhaps done. */
    sent?: {
        /** Those of one transaction. */
        together: string[];
        /** The new rows, which could be added a second time. */
        added: string[];
        /** Some rows of the transaction: the new ones if their keys are known, else others. If these are there, it was committed. */
        left: LeftRow[];
        /** The session, as its server knows it. */
        session?: string | undefined;
    };
}

/** Takes down how a save stands. */
export type NoteSave = (note: SaveNote) => Promise<void>;

/** Notes about saves, kept on the disk until the window has heard what became of each. */
export class SaveNotes {
    private readonly folder: string;
    private readonly files = createTextFiles();
    private readonly running = new Map<string, Promise<unknown>>();

    public constructor(userData: string) {
        this.folder = join(userData, "saves");
    }

    /** Runs a save that can be asked for by its id later. */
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
                // A full disk keeps nobody from changing a database.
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

    /** Nothing if nothing was saved. Waits for the end of a save that still runs. */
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
            throw new Error(`"${id}" is no id of a save.`);
        }
        return join(this.folder, `${id}.json`);
    }
}
