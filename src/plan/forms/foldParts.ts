import type { ToldOperator } from "../finishPlan.ts";

/**
 * Merges steps that some servers list separately: a join and the building of its hash table, or a table's rows and the bitmap of the index
 * that leads to them. A single step is clearer and takes half the space.
 */
export function foldParts(operator: ToldOperator): ToldOperator {
    operator.inputs = operator.inputs.map((input) => {
        const [only] = foldParts(input).inputs;
        if (input.kind !== "hash" || !only || input.inputs.length > 1) {
            return input;
        }
        operator.details = [
            ...(operator.details ?? []),
            ...(input.details ?? []).map(([name, value]) => [`Hash table: ${name}`, value] as const),
        ];
        operator.warnings = [...(operator.warnings ?? []), ...(input.warnings ?? [])];
        return only;
    });
    const [bitmap] = operator.inputs;
    if (operator.kind === "fetch" && operator.inputs.length === 1 && bitmap!.name === "Bitmap Index Scan") {
        operator.kind = "byIndex";
        operator.index = bitmap!.index;
        operator.details = [
            ...(operator.details ?? []),
            ...(bitmap!.details ?? []).map(([name, value]) => [`Index: ${name}`, value] as const),
        ];
        operator.inputs = [];
    }
    return operator;
}
