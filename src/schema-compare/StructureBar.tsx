/*
 * Renders the bar in which the two sides and the options of a comparison are chosen. The choices
 * are part of the tab's state, whereas the running or finished comparison is read from the store.
 * Choosing a side, or a saved structure in place of the second one, saves the state and compares
 * at once if it is complete. Changing an option only saves it, and the button then stands out
 * until the comparison is made again. The phase of the comparison decides what is locked and
 * whether the button compares or cancels.
 */
import type { ReactNode } from "react";
import type { SchemaCompareOptions } from "../../backend/schema-compare/compareOptions.ts";
import type { SchemaSnapshot } from "../../backend/schema-compare/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { PinButton } from "../compare-pins/PinButton.tsx";
import { PlaceButton } from "../connections/PlaceButton.tsx";
import { useConnection } from "../connections/connectionStore.ts";
import { CommandButton, IconButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import { MenuButton, type MenuEntries } from "../pieces/menus.tsx";
import type { TabProps } from "../tabs/tabKind.ts";
import { removeSnapshot, snapshotName, useSnapshots } from "./snapshotStore.ts";
import { isReady, type StructureState } from "./structureState.ts";
import { compareStructures, useStructureTab } from "./structureStore.ts";

/**
 * The keys are the names of options, and their order is that of the menu.
 */
const kinds = {
    includeTables: "Tables, triggers and policies",
    includeViews: "Views",
    includeFunctions: "Functions",
    includeProcedures: "Procedures, packages and events",
    includeSequences: "Sequences",
    includeUserTypes: "Types",
} as const;

/** The options with which a saved structure was read. */
const wayOf = ({ options: { detailed, includeSystemSchemas } }: SchemaSnapshot): Partial<SchemaCompareOptions> => ({
    detailed,
    includeSystemSchemas,
});

/** Engines whose databases contain schemas that came with the server. */
const withSystemSchemas: ReadonlySet<EngineId> = new Set(["mssql", "pgsql"]);

/** Reads as a sentence, so that it's clear which side will be changed. */
export function StructureBar({ id, state, setState }: TabProps<StructureState>): ReactNode {
    const { comparison } = useStructureTab(id);
    const { snapshots } = useSnapshots();
    const { target, source, options } = state;
    const own = useConnection(target?.connection);
    // Only a running change locks the choices. While a comparison is still reading, another side
    // can be chosen, which starts a comparison with the new one.
    const isBeingChanged = comparison?.phase === "changing";
    const isWorking = comparison !== undefined && comparison.phase !== "compared";
    // This is undefined for a connection, but also for a saved structure that is no longer in the
    // list. The bar therefore looks at the source itself to tell these cases apart.
    const snapshot = source && "snapshot" in source ? snapshots.find((saved) => saved.id === source.snapshot) : undefined;

    // The new state is passed on directly, since the state property still holds the old one until
    // the next rendering.
    function choose(changes: Partial<StructureState>): void {
        const next = { ...state, ...changes };
        setState(next);
        if (isReady(next)) {
            void compareStructures(id, next);
        }
    }
    const saved = (): MenuEntries => {
        // Structures of another engine are left out. As long as no target is chosen, there is no
        // engine to go by, and all are offered.
        const fitting = snapshots.filter(({ engine }) => !own || engine === own.engine);
        return fitting.length === 0
            ? []
            : [
                  "As saved",
                  ...fitting.map((other) => ({
                      label: snapshotName(other),
                      isChosen: other === snapshot,
                      // The source and the options have to change together, because the comparison
                      // starts right away. Only the two options of the way it was read are taken
                      // over; the chosen kinds of objects stay.
                      run: () => choose({ source: { snapshot: other.id }, options: { ...options, ...wayOf(other) } }),
                  })),
                  null,
                  {
                      label: "Remove a saved structure",
                      icon: "delete",
                      items: fitting.map((other) => ({ label: snapshotName(other), run: () => void removeSnapshot(other) })),
                  },
              ];
    };
    // The label is shown with a tick if the option is on. Choosing it flips that one option and
    // copies the others.
    const choice = (name: keyof SchemaCompareOptions, label: string): MenuEntries[number] => ({
        label,
        isChosen: options[name],
        // This doesn't go through choose, so several options can be changed in a row without a
        // comparison starting after each.
        run: () => setState({ ...state, options: { ...options, [name]: !options[name] } }),
    });
    // The kinds can be chosen for any source, while the entry for system schemas also needs a
    // target whose engine is in the set above.
    const choices = (): MenuEntries => [
        "What is compared",
        ...Object.entries(kinds).map(([name, label]) => choice(name as keyof typeof kinds, label)),
        // A saved structure can only be compared in the way it was read.
        ...(source && "snapshot" in source
            ? []
            : [
                  null,
                  choice("detailed", "Their contents, not only their names"),
                  ...(own && withSystemSchemas.has(own.engine) ? [choice("includeSystemSchemas", "System schemas")] : []),
              ]),
    ];
    // The button is quiet if the current options are the compared ones. They are compared as JSON,
    // so the order of the keys counts as well. Without a comparison the left side is undefined,
    // which equals no text, so the button stands out. The two sides needn't be checked here, as
    // choosing one compares by itself once both are there.
    return (
        <div className="bar" data-region="bar">
            <span className="muted">Make</span>
            <PlaceButton
                place={target}
                hint="Choose what may be changed"
                choose={(place) => choose({ target: place })}
                disabled={isBeingChanged}
            />
            <span className="muted">like</span>
            <PlaceButton
                place={source && "connection" in source ? source : undefined}
                hint="Choose what stays as it is"
                choose={(place) => choose({ source: place })}
                disabled={isBeingChanged}
                engine={own?.engine}
                more={saved}
                instead={
                    source && "snapshot" in source ? (
                        <>
                            <Icon name="save" />
                            <span>{snapshot ? snapshotName(snapshot) : "a structure that has been removed"}</span>
                        </>
                    ) : undefined
                }
            />
            <CommandButton command="swapStructures" icon="swap" />
            <span className="push" />
            {isReady(state) && <PinButton kind="schemaCompare" state={state} />}
            <MenuButton entries={choices} align="end">
                <IconButton icon="settings" label="Choose what is compared" disabled={isBeingChanged} />
            </MenuButton>
            {isWorking ? (
                <CommandButton command="stopStructures" icon="cancel" kind="plain">
                    Cancel
                </CommandButton>
            ) : (
                <CommandButton
                    command="compareStructures"
                    icon="refresh"
                    kind={JSON.stringify(comparison?.of.options) === JSON.stringify(options) ? "quiet" : "next"}
                >
                    {comparison ? "Compare again" : "Compare"}
                </CommandButton>
            )}
        </div>
    );
}
