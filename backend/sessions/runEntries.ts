import type { ResultStore } from "../result-cache/resultStore.ts";
import type { SessionReport } from "./protocol.ts";
import type { Entry } from "./requests.ts";

/**
 * Once a run has this many entries, or messages with this many characters, only results and errors are added. It is also the most errors: in a
 * loop, SQL Server may report the same one a million times.
 */
export const mostEntries = 10_000;
const mostText = 50_000_000;
/** The window is told about the first entries without delay. A run may have thousands of others, so those are told together. */
const promptEntries = 10;

/** The log of a tab's last run. `changed` is called with the first changed entry and whether the window should be told immediately. */
export class RunEntries {
    public all: Entry[] = [];
    /** Settles when the files of old results are deleted. */
    public freed: Promise<void> = Promise.resolve();
    /** Whether the user has been told that messages are left out. */
    private isFull = false;
    private length = 0;
    private errors = 0;
    private readonly results: ResultStore;
    private readonly changed: (from: number, now: boolean) => void;

    public constructor(results: ResultStore, changed: RunEntries["changed"]) {
        this.results = results;
        this.changed = changed;
    }

    /** Whether a result is incomplete, which may mean that the disk was full. */
    public get isCutOff(): boolean {
        return this.all.some((entry) => entry.kind === "result" && entry.state === "cut off");
    }

    public add(entry: Entry): void {
        const isError = entry.kind === "message" && entry.severity === "error";
        const matters = entry.kind === "result" || (isError && this.errors++ < mostEntries);
        if (matters || (this.all.length < mostEntries && this.length < mostText)) {
            this.all.push(entry);
            this.length += entry.kind === "message" ? entry.text.length : 0;
        } else if (this.isFull) {
            return;
        } else {
            this.isFull = true;
            const text = `This run has produced ${this.all.length} messages, the most that are kept. Of what follows, only results and some errors are shown.`;
            this.all.push({ statement: entry.statement, kind: "message", severity: "warning", text });
        }
        if (entry.kind === "result") {
            this.results.add(entry.id, entry.engine, entry.columns);
        }
        this.changed(this.all.length - 1, false);
    }

    /** Updates a result that has received rows or is complete. */
    public grow({ id, rows, state, ms, first }: SessionReport & { is: "rows" }): void {
        const at = this.all.findLastIndex((entry) => entry.kind === "result" && entry.id === id);
        const entry = this.all[at] as Entry & { kind: "result" };
        const isFirst = entry.rows === 0;
        this.results.grow(id, rows, state, first);
        Object.assign(entry, { rows, state, ms });
        this.changed(at, at < promptEntries && (isFirst || state !== "arriving"));
    }

    /** Closes the log of a run that ended early. Rows that have arrived are kept. */
    public breakOff(statement: number, why: string): void {
        for (const entry of this.all) {
            if (entry.kind === "result" && entry.state === "arriving") {
                entry.state = "cut off";
                this.results.grow(entry.id, entry.rows, entry.state);
            }
        }
        this.all.push({ statement, kind: "message", severity: "error", text: why });
    }

    /** Clears the log and deletes the results as soon as they are no longer being written. */
    public forget(written: Promise<unknown>): Promise<void> {
        const ids = this.all.flatMap((entry) => (entry.kind === "result" ? entry.id : []));
        this.all = [];
        this.isFull = false;
        this.length = 0;
        this.errors = 0;
        this.freed = written.then(() => this.results.remove(ids));
        return this.freed;
    }
}
