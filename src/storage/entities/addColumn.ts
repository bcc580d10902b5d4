/*
 * Asks for a name and a type, checks both, and adds the column to the model, which then makes it
 * the active one. Nothing is sent to the service here.
 */
import { entityTypes, isColumnName, type EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import { askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import type { EntityModel } from "./entityModel.ts";

/** Adds a column that no entity has yet. It stays as long as it has unsaved values or an entity uses it. */
export async function addColumn(model: EntityModel): Promise<void> {
    const given = await askValues({
        title: `A new column for ${model.table}`,
        text: "It is added to an entity once you enter a value there.",
        fields: [
            { name: "name", label: "Name" },
            { name: "type", label: "Type", value: "String", placeholder: entityTypes.join(", ") },
        ],
        stay: "Stay",
        next: "Add it",
    });
    if (!given) {
        return;
    }
    const name = given.get("name")!.trim();
    // Case doesn't matter: "double" is compared in lower case and found as "Double".
    const typed = given.get("type")!.trim().toLowerCase();
    const type = entityTypes.find((one) => one.toLowerCase() === typed) as EntityType | undefined;
    // The name is checked first, so only one problem is told at a time.
    const problem = !isColumnName(name)
        ? `"${name}" can't be a column's name: letters, digits and underscores only, and not starting with a digit.`
        : type === undefined
          ? `"${typed}" isn't a type. The types are ${entityTypes.join(", ")}.`
          : undefined;
    if (problem !== undefined) {
        tell(problem, { failed: true });
        return;
    }
    // The type is known here, because an unknown one has ended the function above.
    const column = model.addColumn(name, type!);
    // `addColumn` returns the column's number, but the selection needs its place in the shown
    // order.
    model.choose({ row: model.selection.active.row, column: model.columns.order.indexOf(column) }, "cell", "new");
}
