import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { moveFileSync, patiently } from "../../../desktop/safeFiles.ts";
import { manifestOf } from "./guardedRecovery.ts";
import { createLedgerDiskIndex, ledgerIndexPaths, type LedgerDiskIndex } from "./itemLedgerIndex.ts";
import type { TransferItem } from "./transferItemSeams.ts";
import type { FailedItem } from "./transferManagerTypes.ts";
import type { TransferManifest } from "./transferManifestRecovery.ts";

const mostFailures = 1000;
const factsName = /^item-(\d+)\.json$/;

/** Writes a file so that readers always find it complete, even if the process ends during the write. */
function write(path: string, value: unknown, flush = true): void {
    writeFileSync(`${path}.new`, JSON.stringify(value), { mode: 0o600, flush });
    moveFileSync(`${path}.new`, path);
}

/** Everything that is saved on the disk for one transfer. */
export class KeptTransfer {
    public readonly folder: string;
    private readonly manifestPath: string;
    private readonly failuresPath: string;

    public constructor(folder: string, id: string) {
        this.folder = join(folder, id);
        this.manifestPath = manifestOf(folder, id);
        this.failuresPath = join(this.folder, "failures.jsonl");
        mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    }

    public writeManifest(manifest: TransferManifest): void {
        write(this.manifestPath, manifest);
    }

    /** The caller has to close the items. */
    public openItems(): LedgerDiskIndex<TransferItem> {
        return createLedgerDiskIndex<TransferItem>(this.folder);
    }

    public forgetItems(): void {
        Object.values(ledgerIndexPaths(this.folder)).forEach((path) => rmSync(path, patiently));
    }

    /** Returns the facts with which an item continues, by its index. */
    public readFacts(at: number): unknown {
        try {
            return JSON.parse(readFileSync(this.factsPath(at), "utf8"));
        } catch {
            return undefined;
        }
    }

    /** With `surely`, the facts survive a power failure. */
    public keepFacts(at: number, facts: unknown, surely = false): void {
        if (facts === undefined) {
            rmSync(this.factsPath(at), patiently);
        } else {
            write(this.factsPath(at), facts, surely);
        }
    }

    /** Returns the indexes of items that may have left something unfinished. */
    public itemsWithFacts(): number[] {
        return readdirSync(this.folder).flatMap((name) => {
            const [, at] = factsName.exec(name) ?? [];
            return at === undefined ? [] : Number(at);
        });
    }

    public noteFailure(failure: FailedItem): void {
        // The line break comes first, since the previous line may be incomplete.
        appendFileSync(this.failuresPath, `\n${JSON.stringify(failure)}`, { mode: 0o600 });
    }

    /** Returns the first failures. */
    public failures(): FailedItem[] {
        let lines: string[] = [];
        try {
            lines = readFileSync(this.failuresPath, "utf8").trim().split("\n");
        } catch {
            // The file doesn't exist if nothing has failed.
        }
        return lines.slice(0, mostFailures).flatMap((line) => {
            try {
                return JSON.parse(line) as FailedItem;
            } catch {
                // The process ended while it was writing this line.
                return [];
            }
        });
    }

    public forgetFailures(): void {
        rmSync(this.failuresPath, patiently);
    }

    private factsPath(at: number): string {
        return join(this.folder, `item-${at}.json`);
    }
}
