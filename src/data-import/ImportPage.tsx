/*
 * Runs one import tab from the empty page to the finished import. ImportPage first looks for a run
 * with useImportRun: if there is one, RunningImport takes the whole page, otherwise the bar stands
 * above either the file chooser or Preparation. Preparation draws everything from the draft that
 * useImportDraft gives for this tab, and moves from a failure notice or reading progress to the
 * sentence, the reading options, the preview and the misfit panel. The child components don't
 * change the draft directly: they set the tab's state, and followImport is called again with the
 * new one.
 */
import { useEffect, type ReactNode } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import { sizeText } from "../files/fileFacts.ts";
import { nameOfPath } from "../files/paths.ts";
import { databaseOf, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { Track } from "../pieces/Signs.tsx";
import { counted, shownDuration } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { focusContent, mayTakeKeys } from "../workspace/focus.ts";
import { chooseImportFile } from "./chooseImportFile.ts";
import { FilePreview, previewRows } from "./FilePreview.tsx";
import { ImportBar } from "./ImportBar.tsx";
import { followImport, readAgain, readIfChanged, useImportDraft } from "./importDrafts.ts";
import { useImportRun } from "./importRuns.ts";
import type { ImportState } from "./importState.ts";
import { MisfitPanel } from "./MisfitPanel.tsx";
import { ReadAs } from "./ReadAs.tsx";
import { RunningImport } from "./RunningImport.tsx";
import { Sentence } from "./Sentence.tsx";
import "./dataImport.css";

function NoFile({ id, state }: TabProps<ImportState>): ReactNode {
    return (
        <div className="import-opener" data-region="content">
            <button type="button" className="push-button" data-focus onClick={() => void chooseImportFile(id, state)}>
                Choose a file…
            </button>
            <p className="muted">CSV with any separator, JSON or an Excel workbook (XLSX).</p>
        </div>
    );
}

/**
 * There are two ways out of a failure: readAgain needs just the tab's id because the file stays
 * the same, whereas chooseImportFile also gets the state, since another file may take its place.
 */
function Unreadable({ id, state, why }: TabProps<ImportState> & { why: string }): ReactNode {
    return (
        <FailedNotice why={why}>
            <button type="button" className="push-button" onClick={() => readAgain(id)}>
                Try again
            </button>{" "}
            <button type="button" className="plain-button" onClick={() => void chooseImportFile(id, state)}>
                Choose another file…
            </button>
        </FailedNotice>
    );
}

/** A file before its import: how it is read, what its columns become, and which rows don't fit. */
function Preparation(props: TabProps<ImportState>): ReactNode {
    const { id, state } = props;
    const draft = useImportDraft(id);
    const engine = useConnection(state.connection)?.engine;
    const { seen, columns, table, preview, isWhole, share, ms, failure } = draft;
    const isShown = seen !== undefined;
    // Moves the focus when the first facts about the file arrive and the progress view gives way
    // to the real content. The effect depends on the boolean and not on `seen` itself, so later
    // updates of the draft don't pull the focus away from a field in use. mayTakeKeys can still
    // veto the move.
    useEffect(() => {
        if (isShown && mayTakeKeys()) {
            focusContent();
        }
    }, [isShown]);
    // A failure is tested before `seen`, so it replaces the page even if part of the file had
    // already been shown.
    if (failure !== undefined) {
        return <Unreadable {...props} why={failure} />;
    }
    // From here on `seen` is defined. MisfitPanel and Sentence rely on this check when they assert
    // `seen!`.
    if (!seen) {
        return (
            <div className="import-reading" role="status" data-region="content">
                <p className="sentence">
                    Reading {nameOfPath(state.file)}
                    <small className="muted">The types are guessed from all of its rows.</small>
                </p>
                <Track share={share} label="How much of the file has been read" />
            </div>
        );
    }
    // Compared with the row count of the file in the footer: if the preview has 100 rows and the
    // file 5,000, the note about the first 100 appears; if the file has 100 as well, it doesn't.
    const rows = previewRows(seen).length;
    return (
        <>
            <div className="import-content" data-region="content">
                <Sentence {...props} draft={draft} />
                <ReadAs {...props} seen={seen} columns={columns} />
                <FilePreview {...props} engine={engine} seen={seen} columns={columns} table={table} preview={preview} />
            </div>
            <MisfitPanel {...props} draft={draft} />
            <footer className="script-status">
                <span>{isWhole ? `File read in ${shownDuration(ms ?? 0)}` : `${Math.round(share * 100)}% of the file has been read`}</span>
                {rows < seen.rows && <span>The first {counted(rows)} are shown</span>}
                <span className="status-position">{sizeText(seen.size)}</span>
            </footer>
        </>
    );
}

export default function ImportPage(props: TabProps<ImportState>): ReactNode {
    const { id, state } = props;
    // The structure of the table may still be loading.
    useMetaInfoStore();
    const { provenance } = databaseOf(state.connection ?? "", state.database);
    const engine = useConnection(state.connection)?.engine;
    // followImport gets only the id and the state. The engine and the stamp are listed as
    // dependencies so that it is called again when the connection becomes known or the table
    // information is replaced. Its return value goes to React, so a returned function would run
    // before the next call and when the tab's page unmounts.
    useEffect(() => followImport(id, state), [id, state, engine, provenance?.stamp]);
    const run = useImportRun(id);
    const isPrepared = run === undefined;
    // The file is watched only while the import is being prepared. On the first display, and again
    // when a run has been dismissed, it is checked at once, then each time the window gets the
    // focus.
    useEffect(() => {
        // The user may have corrected the file in another program.
        const comeBack = (): void => void readIfChanged(id);
        if (isPrepared) {
            comeBack();
            window.addEventListener("focus", comeBack);
        }
        // During a run no listener was added, and removing one that isn't there does nothing, so
        // both cases can share this cleanup.
        return () => window.removeEventListener("focus", comeBack);
    }, [id, isPrepared]);
    // This return has to stay below the hooks: React needs the same hooks in the same order on
    // each render, with or without a run.
    if (run) {
        return (
            <div className="import-page">
                <RunningImport id={id} shown={run} />
            </div>
        );
    }
    return (
        <div className="import-page">
            <ImportBar {...props} />
            {state.file === "" ? <NoFile {...props} /> : <Preparation {...props} />}
        </div>
    );
}
