import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { moveFileSync } from "../../../desktop/safeFiles.ts";
import { manifestOf } from "./guardedRecovery.ts";
import { createLedgerDiskIndex, ledgerIndexPaths, type LedgerDiskIndex } from "./itemLedgerIndex.ts";
import type { TransferItem } from "./transferItemSeams.ts";
import type { FailedItem } from "./transferManagerTypes.ts";
import type { TransferManifest } from "./transferManifestRecovery.ts";

const mostFailures = 1000;
const factsName = /^item-(\d+)\.json$/;

/** A reader finds it whole, whenever this process ends. */
function write(path: string, value: unknown, flush = true): void {
    writeFileSync(`${path}.new`, JSON.stringify(value), { mode: 0o600, flush });
    moveFileSync(`${path}.new`, path);
}

/** All that lies on the disk of one transfer. */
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

    /** Whoever opens the items closes them. */
    public openItems(): LedgerDiskIndex<TransferItem> {
        return createLedgerDiskIndex<TransferItem>(this.folder);
    }

    public forgetItems(): void {
        Object.values(ledgerIndexPaths(this.folder)).forEach((path) => rmSync(path, { force: true }));
    }

    /** What an item goes on with, by its place among the items. */
    public readFacts(at: number): unknown {
        try {
            return JSON.parse(readFileSync(this.factsPath(at), "utf8"));
        } catch {
            return undefined;
        }
    }

    /** With `surely` they are there after the computer has lost its power, too. */
    public keepFacts(at: number, facts: unknown, surely = false): void {
        if (facts === undefined) {
            rmSync(this.factsPath(at), { force: true });
        } else {
            write(this.factsPath(at), facts, surely);
        }
    }

    /** The places of the items that have left something behind. */
    public itemsWithFacts(): number[] {
        return readdirSync(this.folder).flatMap((name) => {
            const [, at] = factsName.exec(name) ?? [];
            return at === undefined ? [] : Number(at);
        });
    }

    public noteFailure(failure: FailedItem): void {
        // In front: the line before may have been torn off.
        appendFileSync(this.failuresPath, `\n${JSON.stringify(failure)}`, { mode: 0o600 });
    }

    /** The first ones. */
    public failures(): FailedItem[] {
        let lines: string[] = [];
        try {
            lines = readFileSync(this.failuresPath, "utf8").trim().split("\n");
        } catch {
            // None has failed.
        }
        return lines.slice(0, mostFailures).flatMap((line) => {
            try {
                return JSON.parse(line) as FailedItem;
            } catch {
                // The process ended while it wrote this one.
                return [];
            }
        });
    }

    public forgetFailures(): void {
        rmSync(this.failuresPath, { force: true });
    }

    private factsPath(at: number): string {
        return join(this.folder, `item-${at}.json`);
    }
}
