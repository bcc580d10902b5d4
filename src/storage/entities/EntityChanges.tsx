/*
 * Lists the unsaved changes of a table's entities, each with the write that is planned for it and
 * with whatever keeps it from being saved. The changes, the conflicts and the refusals are all
 * looked up by the entity's name in the grid. For a conflict, the values read here are compared
 * with the service's current ones, and the user decides which to keep. Nothing is stored in these
 * components, so every render works out the plans and texts from the model again.
 */
import type { ReactNode } from "react";
import type { Entity } from "../../../backend/azure-storage/tables/tablePort.ts";
import { changeKind } from "../../grid/gridView.ts";
import { useGrid } from "../../grid/useGrid.ts";
import { ConflictNote, WaitingChange, WaitingChanges } from "../../grid/WaitingChanges.tsx";
import type { EntityModel } from "./entityModel.ts";
import { entitiesCounted } from "./entityRequests.ts";
import { keysOf, planWrite, type PlannedWrite } from "./entityWrites.ts";
import { conflictsIn, keepMine, keepTheirs, refusalOf } from "./pendingEntities.ts";

/** At most this many changes are shown. The rest are only counted. */
const mostShown = 300;
/**
 * In characters, for each value and not for the whole line. A text of 80 is shown entirely, one of
 * 81 loses its last character to the ellipsis.
 */
const longest = 80;

const shown = (text: string): string => (text.length > longest ? `${text.slice(0, longest)}…` : text);

/**
 * Gives, for example, "DE-24103 / 000383: weight 7 (Int32)". Strings are quoted, so that the text
 * "7" can be told from the number. A deletion without further parts is just the keys.
 */
function writeText(plan: PlannedWrite): string {
    if ("problem" in plan) {
        return plan.problem;
    }
    const { write } = plan;
    const values = write.does === "delete" ? [] : Object.entries(write.values);
    const parts = [
        ...values.map(([name, { type, text }]) => `${name} ${type === "String" ? `"${shown(text)}"` : shown(text)} (${type})`),
        ...(write.without ?? []).map((name) => `without ${name}`),
    ];
    return keysOf(write) + (parts.length > 0 ? `: ${parts.join(", ")}` : "");
}

/** Describes how the values written by others differ from those read here. */
function theirChange(model: EntityModel, name: string, now: Entity | null): string {
    if (!now) {
        return "Somebody else has deleted this entity.";
    }
    // If the entity isn't among those read, every value it has now counts as a difference.
    const before = model.entities.entityNamed(name)?.values ?? {};
    // Both sets of names are needed: a value that others removed is only in the old one, a value
    // they added only in the new one.
    const names = [...new Set([...Object.keys(before), ...Object.keys(now.values)])];
    // Compares type and text together, so 7 as Int32 differs from 7 as String. A value missing on
    // one side becomes undefined and differs too.
    const differing = names.filter((one) => JSON.stringify(before[one]) !== JSON.stringify(now.values[one]));
    // Without any difference, as can happen when the grid was refreshed after the others' change,
    // all current values are listed instead.
    const values = (differing.length > 0 ? differing : Object.keys(now.values)).map((one) => {
        const value = now.values[one];
        return value ? `${one} is now ${value.type === "String" ? `"${shown(value.text)}"` : shown(value.text)}` : `${one} is missing now`;
    });
    return `Somebody else has changed this entity${values.length > 0 ? `: ${values.join(", ")}` : ""}.`;
}

/** Shows the changes to be saved for each entity, with buttons to save or undo them. */
export function EntityChanges({ model }: { model: EntityModel }): ReactNode {
    useGrid(model);
    const { rows } = model.changes;
    const conflicts = conflictsIn(model);
    // Asks with `has`, because a conflict with a deleted entity is stored as null. Sorting by this
    // comes before cutting the list, so that these entities aren't lost among those that are only
    // counted. Entities that compare equal keep their order.
    const hasProblem = (name: string): boolean => conflicts.has(name) || refusalOf(model, name) !== undefined;
    // Entities with errors come first.
    const inSight = [...rows].toSorted(([one], [other]) => Number(hasProblem(other)) - Number(hasProblem(one))).slice(0, mostShown);
    return (
        <WaitingChanges
            title={`${entitiesCounted(rows.size)} to change`}
            note="Each is only saved if nobody has changed it in the meantime"
            more={rows.size > mostShown && <small className="more-statements">and {entitiesCounted(rows.size - mostShown)} more</small>}
        >
            {inSight.map(([name, change]) => {
                const plan = planWrite(model, name, change);
                const refusal = refusalOf(model, name);
                // Undefined means no conflict, null that the entity has been deleted, and an
                // entity is the version now in the service. For null, `keepMine` does nothing.
                const now = conflicts.get(name);
                return (
                    <WaitingChange key={name} model={model} name={name} kind={changeKind(change)}>
                        {"problem" in plan ? <p className="failed">{plan.problem}</p> : <pre>{writeText(plan)}</pre>}
                        {refusal !== undefined && (
                            <p className="failed" role="alert">
                                {refusal}
                            </p>
                        )}
                        {now !== undefined && (
                            <ConflictNote
                                isThere={now !== null}
                                keepTheirs={() => keepTheirs(model, name, now)}
                                keepMine={() => now && keepMine(model, name, now)}
                            >
                                {theirChange(model, name, now)}
                            </ConflictNote>
                        )}
                    </WaitingChange>
                );
            })}
        </WaitingChanges>
    );
}
