import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { DatabaseSchema, ObjectKind, SchemaObject } from "../metaInfo/schemaModel.ts";
import type { SchemaCompareOptions } from "./compareOptions.ts";
import type { ComparedObject } from "./compareTypes.ts";
import { createSameness, type Sameness } from "./sameness.ts";
import { unseenRules } from "./schemaReading.ts";
import { settledTexts } from "./settledTexts.ts";

/** Which choice an object follows. The others are always compared. */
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

/** Those that came with the server. */
const systemSchema = /^(?:pg_.*|sys|information_schema)$/i;

/** Whether the login may know that it is there, but not what it says. */
export const isUnseen = (object: SchemaObject): boolean => "definition" in object && object.definition === "";

/** How a side answers; a saved one doesn't. */
export interface ComparedSide {
    schema: DatabaseSchema;
    ask?: AskRows;
}

export interface SchemaComparison {
    objects: ComparedObject[];
    /** Texts that PostgreSQL writes otherwise in the end. */
    settled: Map<string, string>;
    sameness: Sameness;
    /** Whether a login sees only some of what there is. */
    isPartial: boolean;
}

const isRead = ({ schema: { engine, objects, options } }: ComparedSide): boolean =>
    engine !== "mysql" || (!objects.some(isUnseen) && !(unseenRules in options));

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
    // Otherwise it only matters on which sides they are.
    const pairs = [...(options.detailed ? own : [])].flatMap(([key, object]) => {
        const other = others.get(key);
        return other && isChosen(object) && !isUnseen(object) && !isUnseen(other) ? [{ key, object, other }] : [];
    });
    let different = pairs.filter(({ object, other }) => !sameness.isSame(object, other));

    const settled = new Map<string, string>();
    const [ask, askOther] = [target.ask ?? source.ask, source.ask ?? target.ask];
    if (engine === "pgsql" && ask && askOther && different.length > 0) {
        // One after the other: both may use the same session.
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
            // Each release has its own way of writing views, so one of the servers has to read them all.
            const found = await settledTexts(
                ask,
                different.map(({ object, other }) => [other, object]),
            );
            found.forEach((text, written) => settled.set(written, text));
            compareAgain();
        }
    }
    const differing = new Set(different.map(({ key }) => key));

    // Such a login isn't told of triggers and events at all, so nobody knows whether they are there.
    const isPartial = !isRead(target) || !isRead(source);
    const isHidden = ({ kind }: SchemaObject): boolean => isPartial && (kind === "trigger" || kind === "event");
    const stateOf = (key: string, object: SchemaObject, other: SchemaObject | undefined): ComparedObject["state"] => {
        if (isUnseen(object) || (other && isUnseen(other)) || (!other && isHidden(object))) {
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
    return { objects, settled, sameness, isPartial };
}
