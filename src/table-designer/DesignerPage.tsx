/*
 * Shows one tab of the table designer: a bar with the connection, the section switch and the
 * commands, and below it the grid of the chosen section with its surrounding fields, panel and
 * status line. The page looks up the tab's entry in the design store by the tab's id and asks for
 * it to be opened if there is none. Only an open entry brings a design, and the content appears
 * only when the design and its connection are both there. The chosen section lives in the tab's
 * state, but the draft lives in the store, so switching sections leaves the draft alone.
 */
import { useEffect, useMemo, useRef, type ReactNode } from "react";
import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import { ConnectionLabel } from "../connections/ConnectionLabel.tsx";
import { useConnection } from "../connections/connectionStore.ts";
import { databaseOf, followDatabase, useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { FailedNotice } from "../pieces/FailedNotice.tsx";
import { MenuButton } from "../pieces/menus.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { commandEntries } from "../workspace/commandEntries.ts";
import { focusContent } from "../workspace/focus.ts";
import { DesignGrid } from "./DesignGrid.tsx";
import { DesignPanel } from "./DesignPanel.tsx";
import { isRecommented, isRenamed } from "./designDraft.ts";
import { isChanged, openDesign, useDesigns, type Design } from "./designStore.ts";
import type { DesignerState } from "./designerState.ts";
import { addEntry } from "./editing.ts";
import { finishField } from "./openField.ts";
import { tablePath } from "./keyText.ts";
import { sections, type Surroundings } from "./sections.ts";
import { TableFields } from "./TableFields.tsx";
import "./designer.css";

interface BarProps extends TabProps<DesignerState> {
    /**
     * Undefined once the connection has been removed, even if the design is still open.
     */
    connection: SavedConnection | undefined;
    /**
     * Undefined until the table has been read, and also when the connection is missing, because
     * the page passes `connection && design`.
     */
    design: Design | undefined;
}

/**
 * Without a design, the label alone may remain, so no command is offered for a draft that isn't
 * there. Another section is chosen only if `finishField` agrees, since a text still being edited
 * belongs to the section that is about to disappear.
 */
function Bar({ id, state, setState, connection, design }: BarProps): ReactNode {
    return (
        <div className="bar" data-region="bar">
            {connection && (
                <ConnectionLabel
                    connection={connection}
                    database={state.database ?? startDatabase(connection)}
                    isConnected={design !== undefined}
                />
            )}
            <span className="gap" />
            {design && (
                <>
                    <div className="segments" role="radiogroup" aria-label="Part of the table">
                        {Object.values(sections).map((section) => (
                            <label key={section.id}>
                                <input
                                    type="radio"
                                    name={`part-${id}`}
                                    checked={state.section === section.id}
                                    onChange={() => finishField(id) && setState({ ...state, section: section.id })}
                                />
                                {section.title} {section.entries(design.draft).length}
                            </label>
                        ))}
                    </div>
                    <span className="push" />
                    <IconButton icon="add" label={`${sections[state.section].adds} (Insert)`} onClick={() => addEntry(id, state.section)} />
                    <MenuButton
                        entries={() =>
                            commandEntries([
                                "showRows",
                                "nameTable",
                                null,
                                "undoChange",
                                "redoChange",
                                "scriptDesign",
                                null,
                                "refreshDesign",
                            ])
                        }
                        align="end"
                    >
                        <IconButton icon="more" label="More" />
                    </MenuButton>
                </>
            )}
        </div>
    );
}

/**
 * Needs both the connection and the design, so its hooks can use them without checks. The grid has
 * the section's id as its key: another section mounts a new grid, and nothing the old one kept in
 * its own state is carried over.
 */
function Content({ id, state, connection, design }: BarProps & { connection: SavedConnection; design: Design }): ReactNode {
    const { draft, read, readAt } = design;
    // Subscribes to the whole store, so each change there renders again. The value serves only as
    // a dependency below, because `databaseOf` isn't given it.
    const metaInfo = useMetaInfoStore();
    // The result of `followDatabase` goes to React as the cleanup, which runs before another
    // database is followed and when the tab closes.
    useEffect(() => followDatabase(state.connection, state.database, true), [state.connection, state.database]);
    const { schema } = state;
    // Views and other kinds are left out. The paths are written relative to the tab's default
    // schema.
    const tables = useMemo(
        () =>
            databaseOf(state.connection, state.database)
                .names.filter(({ kind }) => kind === "table")
                .map((table) => tablePath({ schema }, table.schema, table.name)),
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the names are part of metaInfo
        [metaInfo, state.connection, state.database, schema],
    );
    // The rows compare this object by identity. If it were built anew on every render, each row
    // that doesn't show only itself would be drawn again every time.
    const around = useMemo(
        (): Surroundings => ({ draft, engine: connection.engine, offers: read.offers, tables }),
        [draft, connection.engine, read.offers, tables],
    );
    const status = useRef<HTMLElement>(null);
    // Without a dependency list this runs after every render, as any of them may remove the
    // focused element.
    useEffect(() => {
        // The focused element may have disappeared, such as the button of an undone change, or the focus may be on its way to another
        // field.
        const timer = setTimeout(() => {
            // The body is the active element when nothing else has the focus. The visibility check
            // keeps a hidden tab from taking the focus away from the visible one.
            if (document.activeElement === document.body && status.current!.checkVisibility()) {
                focusContent();
            }
        });
        // A further render cancels the waiting check and starts its own, so at most one is
        // pending.
        return () => clearTimeout(timer);
    });
    const section = sections[state.section];
    // A new table always shows the fields. An existing one shows them when asked to, and also
    // while its name or comment is changed, so that a pending change stays in sight. The status
    // line shows the comment only when the fields don't.
    const showsFields = !draft.before || design.showsFields === true || isRenamed(draft) || isRecommented(draft);
    return (
        <>
            {showsFields && (
                <TableFields
                    tab={id}
                    engine={connection.engine}
                    draft={draft}
                    schema={schema}
                    isAsked={design.showsFields ?? false}
                    isSaving={design.saving !== undefined}
                />
            )}
            <DesignGrid
                key={section.id}
                tab={id}
                section={section}
                design={design}
                around={around}
                label={`${section.title} of ${draft.name || "the new table"}`}
            />
            {(isChanged(design) || design.refusal || design.news !== undefined) && (
                <DesignPanel tab={id} design={design} connection={state.connection} />
            )}
            <footer className="script-status" ref={status}>
                {read.rows !== undefined && draft.before && <span>About {counted(read.rows)}</span>}
                {draft.comment !== "" && !showsFields && <span className="table-comment">{draft.comment}</span>}
                {draft.before && (
                    <span className="status-position">
                        Read at {readAt.toLocaleTimeString("en-GB", { hour: "2-digit", minute: "2-digit" })}
                    </span>
                )}
            </footer>
        </>
    );
}

export default function DesignerPage(props: TabProps<DesignerState>): ReactNode {
    const { id, state } = props;
    const open = useDesigns(({ tabs }) => tabs.get(id));
    const connection = useConnection(state.connection);
    // Stays undefined while the table is being read and after a failure.
    const design = open?.is === "open" ? open.design : undefined;
    // A failed entry is an entry too, so a failure isn't retried by itself; that takes the button
    // below.
    useEffect(() => {
        if (!open) {
            void openDesign(id);
        }
    }, [open, id]);
    return (
        <div className="designer-page">
            <Bar {...props} connection={connection} design={connection && design} />
            {design && connection && <Content {...props} connection={connection} design={design} />}
            {design && !connection && (
                <p className="notice" data-region="content">
                    The connection of this table has been removed. Your design is kept in this tab.
                </p>
            )}
            {open?.is === "failed" && (
                <FailedNotice why={open.why}>
                    <button type="button" className="push-button" onClick={() => void openDesign(id)}>
                        Try again
                    </button>
                </FailedNotice>
            )}
            {(!open || open.is === "opening") && (
                <p className="opening muted" role="status">
                    <Ring /> Reading the table
                </p>
            )}
        </div>
    );
}
