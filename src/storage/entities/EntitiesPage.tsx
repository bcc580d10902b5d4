/*
 * Renders the tab of one storage table: a bar with commands, the imports into the table, and below
 * them the grid with its filter, unsaved changes and status line. The tab's state only names the
 * account and the table, while everything about entities comes from a model that is looked up by
 * the tab's id. Until that model exists, the page asks for it and shows just the bar and the
 * imports. The components then read the model's current values on each render and send clicks back
 * to it or to commands.
 */
import { useEffect, type ReactNode } from "react";
import { Grid } from "../../grid/Grid.tsx";
import { OwnCondition } from "../../grid/OwnCondition.tsx";
import { useGrid } from "../../grid/useGrid.ts";
import { CommandButton, IconButton } from "../../pieces/buttons.tsx";
import { Icon } from "../../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../../pieces/menus.tsx";
import { AccountLabel } from "../AccountLabel.tsx";
import type { TabProps } from "../../tabs/tabKind.ts";
import { useFirstFocus } from "../../workspace/useFirstFocus.ts";
import { addColumn } from "./addColumn.ts";
import { EntityChanges } from "./EntityChanges.tsx";
import { EntityImports } from "./EntityImports.tsx";
import type { EntityModel } from "./entityModel.ts";
import { entitiesCounted } from "./entityRequests.ts";
import type { EntityState } from "./entityState.ts";
import { openEntities, useEntities } from "./openEntities.ts";
import "./entities.css";

/**
 * The menu calls this when it needs its entries, so `hidden` holds the column positions that are
 * hidden at that moment, and each entry decides by that set whether its click hides or shows the
 * column.
 */
function columnEntries(model: EntityModel): MenuEntries {
    const { columns, entities } = model;
    const hidden = new Set(columns.hidden);
    return [
        "Visible columns",
        ...entities.columns.map(({ name, type }, column) => ({
            label: (
                <>
                    {name} <small>{type}</small>
                </>
            ),
            isChosen: !hidden.has(column),
            run() {
                // Choosing the method by a condition detaches it from its object, so `call` has to
                // pass `columns` as `this`.
                (hidden.has(column) ? columns.unhide : columns.hide).call(columns, column);
                // The active cell is chosen again once the columns have changed. The position is
                // passed as a copy, not as the selection's own object.
                model.choose({ ...model.selection.active }, "cell", "new");
            },
        })),
        null,
        { label: "Add a column…", icon: "add", run: () => void addColumn(model) },
    ];
}

/** Available once the first entities have arrived. */
function AddButton({ model }: { model: EntityModel }): ReactNode {
    // This hook needs a model, which `Bar` may not have yet, and hooks can't be called
    // conditionally. That is why the button is a component of its own.
    useGrid(model);
    return <CommandButton command="addEntity" icon="add" />;
}

/**
 * Account and table come from the tab's state, so the bar can name the place before there is a
 * model. The buttons that need the model are left out until then.
 */
function Bar({ state, model }: { state: EntityState; model: EntityModel | undefined }): ReactNode {
    return (
        <div className="bar" data-region="bar">
            <AccountLabel account={state.account} />
            <nav className="crumbs" aria-label="Place">
                <Icon name="unfold" />
                <b>{state.table}</b>
            </nav>
            <span className="push" />
            {model && <AddButton model={model} />}
            <CommandButton command="refreshRows" icon="refresh" />
            <CommandButton command="whereRows" icon="filter" />
            {model && (
                <MenuButton entries={() => columnEntries(model)} align="end">
                    <IconButton icon="column" label="Columns" />
                </MenuButton>
            )}
            <CommandButton command="importEntities" icon="import">
                Import…
            </CommandButton>
            <CommandButton command="exportEntities" icon="export">
                Export…
            </CommandButton>
        </div>
    );
}

/**
 * With 200 entities read, more in the service and 3 added here, this shows "The first 200 entities
 * and 3 new". It has no subscription of its own and is rendered again together with `Entities`, so
 * it has to stay below a component that calls `useGrid`.
 */
function Status({ model }: { model: EntityModel }): ReactNode {
    const { savedRowCount, isComplete, hasBegun, changes } = model;
    const added = changes.added.length;
    return (
        <footer className="script-status">
            {hasBegun && (
                <span>
                    {isComplete ? entitiesCounted(savedRowCount) : `The first ${entitiesCounted(savedRowCount)}`}
                    {added > 0 && ` and ${added} new`}
                </span>
            )}
            {hasBegun && !isComplete && added > 0 && (
                <button type="button" data-hint="The new entities come after them" onClick={() => void model.more()}>
                    Read more
                </button>
            )}
            {hasBegun && model.isFiltered && (
                <button type="button" onClick={() => void model.showAll()}>
                    Show all entities
                </button>
            )}
            <span className="status-position">Times in UTC, as stored</span>
        </footer>
    );
}

/**
 * Rendered only once there is a model, so its hooks can rely on one.
 */
function Entities({ model }: { model: EntityModel }): ReactNode {
    useGrid(model);
    const own = useFirstFocus<HTMLDivElement>();
    return (
        <>
            {model.showsWhere && (
                <OwnCondition
                    word="$filter"
                    label="Filter in the service's own syntax"
                    placeholder="in the service's syntax, such as weight gt 2.5 or not (track eq 5L)"
                    value={model.where}
                    set={(where) => model.setWhere(where)}
                />
            )}
            <div ref={own} className="entity-rows" data-region="content" data-focus role="region" aria-label="Entities">
                <Grid model={model} label={`Entities of ${model.table}`} />
            </div>
            {model.changes.rows.size > 0 && <EntityChanges model={model} />}
            <Status model={model} />
        </>
    );
}

export default function EntitiesPage({ id, state }: TabProps<EntityState>): ReactNode {
    const model = useEntities(id);
    // Runs again when the model arrives and then does nothing. If the model is missing again
    // later, the effect requests it once more.
    useEffect(() => {
        if (!model) {
            void openEntities(id, state);
        }
    }, [model, id, state]);
    return (
        <div className="entities-page">
            <Bar state={state} model={model} />
            <EntityImports account={state.account} table={state.table} />
            {model && <Entities model={model} />}
        </div>
    );
}
