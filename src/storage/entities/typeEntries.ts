/*
 * Builds the menu in which the user changes the type of the active cell's value while its text
 * stays the same. The cell is read into a type and a text, the text is tried with each entity
 * type, and the chosen result is written back as an ordinary edit.
 */
import { cellOf, entityTypes, readValue, valueIn } from "../../../backend/azure-storage/tables/entityValues.ts";
import { fill } from "../../grid/editing.ts";
import type { MenuEntries } from "../../pieces/menus.tsx";
import type { EntityModel } from "./entityModel.ts";
import { TIMESTAMP } from "./entityRows.ts";

/** Each value has its own type, regardless of the column's. */
export function typeEntries(model: EntityModel): MenuEntries {
    const { row, column: place } = model.selection.active;
    // The selection counts columns as they are displayed, the entities by their fixed number;
    // order translates between the two.
    const column = model.columns.order[place]!;
    const cell = model.value(row, column);
    const { type: usual } = model.entities.columns[column]!;
    // Keys and other columns up to TIMESTAMP have no type to choose, and neither do empty or
    // unreadable cells. They get no entries.
    const value = typeof cell === "string" && column > TIMESTAMP ? valueIn(cell, usual) : undefined;
    if (!value) {
        return [];
    }
    return [
        {
            label: "Type of this value",
            icon: "type",
            items: entityTypes.map((type) => {
                const other = readValue(type, value.text);
                return {
                    label: type,
                    isChosen: type === value.type,
                    ...(!other && { why: "it is none" }),
                    run() {
                        // fill is given no position, so the selection is first narrowed to this
                        // one cell.
                        model.choose({ row, column: place }, "cell", "new");
                        void fill(model, cellOf(other!, usual));
                    },
                };
            }),
        },
        null,
    ];
}
