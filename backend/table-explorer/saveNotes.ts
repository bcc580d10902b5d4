import { mkdirSync } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import { textFolderIn } from "../workspace/workspaceStore.ts";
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
         * Some rows of the transaction that look different since: new ones if their keys are known, otherwise changed or deleted ones. If
         * the table matches all of them, the transaction was committed.
         */
        left: LeftRow[];
        /** The server's identifier for the session. */
        session?: string | undefined;
    };
}

/** In milliseconds. Until then, a window may still have the id of a save in a text that it couldn't store. */
const surelyStored = 7 * 24 * 60 * 60_000;
const ending = ".json";

/** Records the current state of a save. */
export type NoteSave = (note: SaveNote) => Promise<void>;

/** Records of saves, stored on disk until the window knows their outcome. */
export class SaveNotes {
    private readonly folder: string;
    private readonly texts: string;
    private readonly files = createTextFiles();
    private readonly running = new Map<string, Promise<unknown>>();

    public constructor(userData: string) {
        this.folder = join(userData, "saves");
        this.texts = textFolderIn(userData);
    }

    /**
     * Removes old records that no tab needs: the window was closed before it could remove them, or their tab can't be reopened any more.
     * Unsaved changes are stored in the tab's text, with the id of their save.
     */
    public async removeUnneeded(): Promise<void> {
        const names = await readdir(this.folder).catch(() => []);
        const unneeded = new Set<string>();
        for (const name of names.filter((each) => each.endsWith(ending))) {
            if (Date.now() - (await stat(join(this.folder, name))).mtimeMs > surelyStored) {
                unneeded.add(name.slice(0, -ending.length));
            }
        }
        const texts = unneeded.size > 0 ? await readdir(this.texts) : [];
        for (const text of texts.filter((each) => each.endsWith(".txt"))) {
            const bytes = await readFile(join(this.texts, text));
            unneeded.forEach((id) => bytes.includes(id) && unneeded.delete(id));
        }
        await Promise.all([...unneeded].map((id) => this.forget(id)));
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
        return join(this.folder, id + ending);
    }
}
