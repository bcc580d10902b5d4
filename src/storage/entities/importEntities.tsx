/*
 * Moves entities between CSV files and a table through backend requests that report their progress
 * and can be cancelled. An import has its file checked first, shows the findings, asks what should
 * happen to existing entities and then hands the job to startImport. From there on importEntities
 * is out of the picture: followEntityImports receives the state of all imports, publishes the
 * unfinished ones in useEntityImports and announces the finished ones. An export has no such
 * follower and is awaited to its end in exportEntities.
 */
import { create } from "zustand";
import type { CheckedFile, TableImport } from "../../../backend/azure-storage/tables/requests.ts";
import { wasCancelled } from "../../../desktop/cancelled.ts";
import { createFollower } from "../../backend/follow.ts";
import { chooseFile } from "../../files/chooseFile.ts";
import { nameOfPath } from "../../files/paths.ts";
import { ask } from "../../pieces/questions.tsx";
import { tell, tellWork } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import type { EntityModel } from "./entityModel.ts";
import { entitiesCounted, entityRequests } from "./entityRequests.ts";
import { shownEntities } from "./openEntities.ts";

/**
 * Holds the imports that aren't done. Each report replaces the whole list, so nothing else needs
 * to remove a finished one.
 */
export const useEntityImports = create<{ imports: readonly TableImport[] }>(() => ({ imports: [] }));

/**
 * The total includes the entities that were kept, so they are subtracted: with 100 in the file and
 * 1 kept, the message counts 99 as imported and uses the singular for the one that stays.
 */
function tellDone({ id, account, table, of, kept = 0 }: TableImport): void {
    const stays = kept === 1 ? "was already there and stays" : "were there already and stay";
    tell(`${entitiesCounted(of - kept)} imported into ${table}.${kept > 0 ? ` ${entitiesCounted(kept)} ${stays}.` : ""}`);
    // The same table may be open in several tabs, with different filters, and each has its own
    // model to reload.
    shownEntities(account, table).forEach((model) => void model.refresh());
    void entityRequests.forgetImport(id);
}

/**
 * The ids of imports that have been announced. A later report may still list a finished import,
 * which would otherwise be announced and refreshed again.
 */
const told = new Set<string>();

/** Starts watching all imports, including those from earlier starts, when the first table of entities is opened. */
export const followEntityImports = createFollower(entityRequests.watchImports, (imports: TableImport[]) => {
    useEntityImports.setState({ imports: imports.filter(({ state }) => state !== "done") });
    for (const one of imports.filter(({ id, state }) => state === "done" && !told.has(id))) {
        told.add(one.id);
        tellDone(one);
    }
});

/** What the user needs to know before confirming the import. */
function fileNotes({ untyped, broken, brokenCount }: CheckedFile): string[] {
    // The notes name at most five unreadable lines, but the count above them covers the total.
    // With 12 such lines, the user sees the number 12 followed by five reasons.
    return [
        ...(untyped.length > 0
            ? [`Without a type in the first line, these become texts: ${untyped.join(", ")}. Write a type after the name: weight (Double).`]
            : []),
        ...(brokenCount > 0 ? [`${counted(brokenCount, "line")} can't be read and will be skipped:`] : []),
        ...broken.slice(0, 5).map(({ line, why }) => `Line ${line}: ${why}`),
    ];
}

/**
 * Shows a toast while the backend reads the file. Its cancel action stops the request, and a
 * failure passes on to importEntities, which does the reporting.
 */
async function checked(file: string): Promise<CheckedFile> {
    const name = nameOfPath(file);
    const checking = entityRequests.checkFile(file);
    const shown = tellWork(`Reading ${name}`, () => checking.cancel());
    try {
        return await checking.onPart((share) => shown.update(`Reading ${name}`, share));
    } finally {
        // Ends the toast after a failure or cancellation too, before the question or the error
        // message appears.
        shown.end();
    }
}

/** Nothing is written until the complete file has been checked and the user has confirmed. */
export async function importEntities({ address }: EntityModel): Promise<void> {
    const { table } = address;
    const chosen = await chooseFile({ title: `Import a CSV file into ${table}`, verb: "Import" });
    if (!chosen) {
        return;
    }
    try {
        const file = await checked(chosen.path);
        const notes = fileNotes(file);
        // The notes become part of the error, since unreadable lines may be the reason why nothing
        // was found.
        if (file.of === 0) {
            throw new Error(`${nameOfPath(file.file)} has no entities. ${notes.join(" ")}`);
        }
        const existing = await ask({
            title: `Import ${entitiesCounted(file.of)} into ${table}?`,
            text: [...notes, "Entities with the same keys may already exist."].map((note) => <p key={note}>{note}</p>),
            stay: "Don't import",
            choices: [
                { id: "replace", label: "Import and replace existing ones", kind: "danger" },
                { id: "keep", label: "Import and keep existing ones", kind: "next" },
            ],
        });
        // The answer is the id of the choice, "replace" or "keep", and goes to the backend as it
        // is. Without an answer nothing is started.
        if (existing) {
            // The stamp and the count come from the check, so the import is tied to what the user
            // has confirmed. Waiting ends when the import has been started, not when it is
            // finished.
            await entityRequests.startImport({
                ...address,
                file: file.file,
                stamp: file.stamp,
                of: file.of,
                existing,
                done: 0,
                kept: 0,
            });
        }
    } catch (error) {
        // A cancellation arrives as an error as well, but the user asked for it and needs no
        // message.
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}

/** Exports all entities that match the filters, including those that aren't loaded. */
export async function exportEntities(model: EntityModel): Promise<void> {
    const { table } = model;
    const chosen = await chooseFile({ title: `Export ${table} as CSV`, verb: "Export", newName: `${table}.csv` });
    if (!chosen) {
        return;
    }
    const name = nameOfPath(chosen.path);
    // The filter is read once, when the export starts. Changing it in the tab later doesn't affect
    // the running export.
    const exporting = entityRequests.exportTo(model.address, model.filterText(), chosen.path);
    const shown = tellWork(`Reading all entities of ${table}`, () => exporting.cancel());
    try {
        // The share stays 0, so the progress can be seen in the counted text. If a report has a
        // reason in why, that is shown instead of the count.
        const count = await exporting.onPart(({ done, why }) => shown.update(why ?? `${entitiesCounted(done)} of ${table} for ${name}`, 0));
        tell(`${entitiesCounted(count)} in ${chosen.path}`, {
            action: { label: "Copy the path", run: () => void navigator.clipboard.writeText(chosen.path) },
        });
    } catch (error) {
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    } finally {
        shown.end();
    }
}
