import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { DatabaseSchema, ObjectKind, SchemaObject } from "../metaInfo/schemaModel.ts";
import type { SchemaCompareOptions } from "./compareOptions.ts";
import type { ComparedObject } from "./compareTypes.ts";
import { createSameness, type Sameness } from "./sameness.ts";
import { unseenObjects, unseenRules } from "./schemaReading.ts";
import { settledTexts } from "./settledTexts.ts";

/** The option that decides whether a kind is compared. Other kinds are always compared. */
const choices: Partial<Record<ObjectKind, keyof SchemaCompareOptions>> = {
    table: "includeTables",
    trigger: "includeTables",
    rule: "includeTables",
    policy: "includeTables",
    statistics: "includeTables",
    view: "includeViews",
    "materialized view": "includeViews",
    procedure: "includeProcedures",
    package: "includeProcedures",
    event: "includeProcedures",
    function: "includeFunctions",
    aggregate: "includeFunctions",
    sequence: "includeSequences",
    type: "includeUserTypes",
};

/** Schemas that came with the server. */
const systemSchema = /^(?:pg_.*|sys|information_schema)$/i;

/** Whether the login can see that the object exists, but not its text. */
export const isUnseen = (object: SchemaObject): boolean => "definition" in object && object.definition === "";

/** Queries the side's server. Undefined for a saved structure. */
export interface ComparedSide {
    schema: DatabaseSchema;
    ask?: AskRows;
}

export interface SchemaComparison {
    objects: ComparedObject[];
    /** Texts that PostgreSQL writes differently when it reads them again. */
    settled: Map<string, string>;
    sameness: Sameness;
    /** Whether one of the logins can't see everything. */
    isPartial: boolean;
}

const isRead = ({ schema: { engine, objects, options } }: ComparedSide): boolean =>
    !(unseenObjects in options) && (engine !== "mysql" || (!objects.some(isUnseen) && !(unseenRules in options)));

/** Whether the side may have an object of this kind that its login can't see. */
const mayHide = ({ schema: { options } }: ComparedSide, { kind }: SchemaObject): boolean =>
    options[unseenObjects]?.split(",").includes(kind) === true;

/** "18" of "18.7". */
const release = ({ version }: DatabaseSchema): string => version.split(".")[0]!;

export async function compareSchemas(
    engine: EngineId,
    target: ComparedSide,
    source: ComparedSide,
    options: SchemaCompareOptions,
): Promise<SchemaComparison> {
    const schemas = [target.schema, source.schema];
    let sameness = createSameness(engine, schemas);
    const own = new Map(target.schema.objects.map((object) => [sameness.keyOf(object), object]));
    const others = new Map(source.schema.objects.map((object) => [sameness.keyOf(object), object]));
    const isChosen = ({ kind }: SchemaObject): boolean => {
        const choice = choices[kind];
        return choice === undefined || options[choice];
    };
    // Without details, it only matters which sides have the object.
    const pairs = [...(options.detailed ? own : [])].flatMap(([key, object]) => {
        const other = others.get(key);
        return other && isChosen(object) && !isUnseen(object) && !isUnseen(other) ? [{ key, object, other }] : [];
    });
    let different = pairs.filter(({ object, other }) => !sameness.isSame(object, other));

    const settled = new Map<string, string>();
    const [ask, askOther] = [target.ask ?? source.ask, source.ask ?? target.ask];
    if (engine === "pgsql" && ask && askOther && different.length > 0) {
        // In sequence, because both may use the same session.
        const texts = [
            await settledTexts(
                ask,
                different.map(({ object, other }) => [object, other]),
            ),
            await settledTexts(
                askOther,
                different.map(({ object, other }) => [other, object]),
            ),
        ];
        texts.forEach((found) => found.forEach((text, written) => settled.set(written, text)));
        const compareAgain = (): void => {
            sameness = createSameness(engine, schemas, settled);
            different = different.filter(({ object, other }) => !sameness.isSame(object, other));
        };
        compareAgain();
        if (release(target.schema) !== release(source.schema) && different.length > 0) {
            // Each release writes views in its own way, so one of the servers has to process all of them.
            const found = await settledTexts(
                ask,
                different.map(({ object, other }) => [other, object]),
            );
            found.forEach((text, written) => settled.set(written, text));
            compareAgain();
        }
    }
    const differing = new Set(different.map(({ key }) => key));

    const stateOf = (key: string, object: SchemaObject, other: SchemaObject | undefined): ComparedObject["state"] => {
        if (isUnseen(object) || (other ? isUnseen(other) : mayHide(own.has(key) ? source : target, object))) {
            return "unseen";
        }
        return !other ? (own.has(key) ? "extra" : "missing") : differing.has(key) ? "different" : "equal";
    };
    const objects = [...own, ...[...others].filter(([key]) => !own.has(key))]
        .filter(([, object]) => isChosen(object))
        .map(([key, object]): ComparedObject => {
            const { kind, schema, name, signature } = object;
            const state = stateOf(key, object, own.has(key) ? others.get(key) : undefined);
            const isSystem = systemSchema.test(kind === "schema" ? name : schema);
            return { key, kind, schema, name, signature, state, ...(isSystem && { isSystem }) };
        });
    return { objects, settled, sameness, isPartial: !isRead(target) || !isRead(source) };
}
