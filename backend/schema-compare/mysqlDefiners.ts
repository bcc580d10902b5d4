import { nameInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import type { ComparedPair } from "./changeScope.ts";
import type { ChangeStep } from "./compareTypes.ts";

/** The grants that allow a login to create objects that run with the rights of others. */
const mayChoose = /\b(?:SUPER|SET_USER_ID|SET_ANY_DEFINER|SET USER)\b|^GRANT ALL PRIVILEGES ON \*\.\*/;

/**
 * MySQL runs views and programs with the rights of their definer. Existing objects of the target keep theirs, also in their new form, if the
 * login may choose it. Otherwise, the login becomes the definer. `lost` has the keys of the objects for which that is a change.
 */
export async function withOldDefiners(pair: ComparedPair, ask: AskRows): Promise<{ pair: ComparedPair; lost: ReadonlySet<string> }> {
    const { target, source, sameness } = pair;
    const definers = new Map(
        target.objects.flatMap((object) => (object.options.definer ? [[sameness.keyOf(object), object.options.definer]] : [])),
    );
    const grants = definers.size > 0 ? await ask({ text: "show grants" }) : [];
    if (!grants.some(([grant]) => mayChoose.test(String(grant)))) {
        const [[login] = []] = definers.size > 0 ? await ask({ text: "select current_user()" }) : [];
        return { pair, lost: new Set([...definers].flatMap(([key, definer]) => (definer.replaceAll("`", "") === login ? [] : key))) };
    }
    const defined = (object: SchemaObject): SchemaObject => {
        const definer = definers.get(sameness.keyOf(object));
        return definer !== undefined && "definition" in object
            ? { ...object, definition: object.definition.replace(/^CREATE (?:ALGORITHM=\w+ )?/, (words) => `${words}DEFINER=${definer} `) }
            : object;
    };
    const withDefiners = <Schema extends ComparedPair["target"]>(schema: Schema): Schema => ({
        ...schema,
        objects: schema.objects.map(defined),
    });
    return { pair: { sameness, target: withDefiners(target), source: withDefiners(source) }, lost: new Set() };
}

/**
 * Only logins with the right SYSTEM_USER may drop programs of other such logins, and MySQL doesn't tell anyone else who has it. For each
 * definer, returns a harmless statement that needs the same right, so that the server refuses before anything has been changed.
 */
export function definerChecks(programs: Iterable<readonly [key: string, program: SchemaObject]>): ChangeStep[] {
    const checks = new Map<string, ChangeStep>();
    for (const [key, { kind, name, options, ...program }] of programs) {
        const [asItIs] = ("definition" in program && /ON COMPLETION (?:NOT )?PRESERVE/.exec(program.definition)) || [];
        const same = kind === "event" ? asItIs : kind === "procedure" || kind === "function" ? "" : undefined;
        if (options.definer !== undefined && same !== undefined) {
            const sql = `ALTER ${kind.toUpperCase()} ${nameInSql("mysql", name)} ${same}`.trimEnd();
            // MySQL makes everyone who alters an event its definer.
            const effect = kind === "event" ? "Only makes your login its definer, and" : "Changes nothing, but";
            const costs = `${effect} is refused if your login may not replace what ${options.definer.replaceAll("`", "")} has defined.`;
            checks.set(options.definer, { sql, does: "change", about: name, key, costs });
        }
    }
    return [...checks.values()];
}
