import { arrays, classType, methods, objectReference, program, referenceType, stackFrames, stringReference } from "./jdwp/commands.ts";
import { JdwpError, type JdwpConnection } from "./jdwp/jdwpConnection.ts";
import { isPlain, type Location, type Value, type ValueOf } from "./jdwp/packetForms.ts";
import type { ComparedValue } from "./breakpointCondition.ts";
import type { DebugVariable, VariablePlace } from "./ipcTypesRuntime.ts";
import { partsAtOnce } from "./requests.ts";

/** The flag of a static field, which belongs to the type and not to each object. */
const isStatic = 8;

export interface FramePlace {
    thread: bigint;
    frame: bigint;
    location: Location;
}

/** Reads and changes a program's variables. All results are only valid while the program stays where it is. */
export interface ProgramValues {
    variables(frame: FramePlace): Promise<DebugVariable[]>;
    /** `from` starts at 0. Returns up to `partsAtOnce` parts. */
    parts(parts: NonNullable<DebugVariable["parts"]>, from: number): Promise<DebugVariable[]>;
    /** The value of `inv.total` or `lines(2).amount`. Upper and lower case don't matter. */
    valueOf(frame: FramePlace, path: readonly string[]): Promise<ComparedValue>;
    /** An empty text is NULL. */
    change(frame: FramePlace, place: VariablePlace, text: string): Promise<void>;
}

/** "L$Oracle/Builtin/NUMBER;" is a NUMBER, "[I" a list of int. */
function typeWords(signature: string): string {
    const plain: Record<string, string> = {
        B: "byte",
        C: "char",
        D: "double",
        F: "float",
        I: "int",
        J: "long",
        S: "short",
        Z: "boolean",
    };
    return signature.startsWith("[")
        ? `${typeWords(signature.slice(1))} list`
        : (plain[signature] ?? signature.replace(/^L|;$/g, "").split(/[/.]/).at(-1)!);
}

const plainText = ({ tag, value }: Value): string => (tag === "Z" ? String(value).toUpperCase() : String(value));

function plainValue(tag: string, text: string): Value {
    const wrong = new Error(`"${text}" isn't a valid value for this variable.`);
    switch (tag) {
        case "Z":
            if (!/^(?:true|false)$/i.test(text)) {
                throw wrong;
            }
            return { tag, value: text.toLowerCase() === "true" };
        case "C":
            if (text.length !== 1) {
                throw wrong;
            }
            return { tag, value: text };
        case "J":
            if (!/^-?\d{1,19}$/.test(text) || BigInt.asIntN(64, BigInt(text)) !== BigInt(text)) {
                throw wrong;
            }
            return { tag, value: BigInt(text) };
        default: {
            const number = Number(text);
            const bits = { B: 8, S: 16, I: 32 }[tag];
            const most = bits ? 2 ** (bits - 1) : Infinity;
            if (text === "" || Number.isNaN(number) || (bits && (!Number.isInteger(number) || number < -most || number >= most))) {
                throw wrong;
            }
            return { tag, value: number };
        }
    }
}

export function createProgramValues(jdwp: JdwpConnection): ProgramValues {
    const types = new Map<
        bigint,
        Promise<{ signature: string; fields: { field: bigint; name: string; signature: string; flags: number }[] }>
    >();
    const typeOf = (type: bigint): Promise<Awaited<ReturnType<typeof readType>>> => {
        const known = types.get(type) ?? readType(type);
        types.set(type, known);
        return known;
    };
    const readType = async (type: bigint) => ({
        ...(await jdwp.ask(referenceType.signature, { type })),
        ...(await jdwp.ask(referenceType.fields, { type })),
    });

    /** Numbers and dates can also be read as texts. A value without a text is a record. */
    async function textOf(object: bigint): Promise<string | undefined> {
        try {
            return (await jdwp.ask(stringReference.value, { object })).text;
        } catch (error) {
            if (error instanceof JdwpError) {
                return undefined;
            }
            throw error;
        }
    }

    async function describe(
        named: Pick<DebugVariable, "name" | "scope" | "place">,
        signature: string,
        value: Value,
    ): Promise<DebugVariable> {
        const type = typeWords(signature);
        if (isPlain(value.tag)) {
            return { ...named, type, value: plainText(value) };
        }
        const object = value.value as bigint;
        if (object === 0n) {
            return { ...named, type, value: null };
        }
        if (value.tag === "[") {
            const { length } = await jdwp.ask(arrays.length, { object });
            const words = length === 1 ? "1 item" : `${length} items`;
            return { ...named, type, value: words, ...(length > 0 && { parts: { is: "collection", object, count: length } }) };
        }
        const text = await textOf(object);
        // The actual type of a value is more precise than the declared type.
        const own = signature === "" ? await typeOf((await jdwp.ask(objectReference.referenceType, { object })).type) : { signature };
        const words = { ...named, type: typeWords(own.signature) };
        return text === undefined ? { ...words, value: "", parts: { is: "record", object } } : { ...words, value: text };
    }

    async function variableTable(method: { type: bigint; method: bigint }): Promise<ValueOf<(typeof methods.variableTable)["gets"]>> {
        try {
            return await jdwp.ask(methods.variableTable, method);
        } catch (error) {
            // The program was compiled without the names of its variables.
            if (error instanceof JdwpError) {
                return { argumentWords: 0, variables: [] };
            }
            throw error;
        }
    }

    const variables: ProgramValues["variables"] = async ({ thread, frame, location: { type, method, index } }) => {
        const table = await variableTable({ type, method });
        // In the order of their declarations.
        const seen = table.variables
            .filter(({ from, length }) => from <= index && index < from + BigInt(length))
            .toSorted((one, other) => one.slot - other.slot);
        const slots = seen.map(({ slot, signature }) => ({ slot, tag: signature[0]! }));
        const { values } = slots.length > 0 ? await jdwp.ask(stackFrames.getValues, { thread, frame, slots }) : { values: [] };
        const own = seen.map(({ name, signature, slot }, at) =>
            describe(
                { name, scope: slot < table.argumentWords ? "parameter" : "local", place: { in: "frame", slot, tag: signature[0]! } },
                signature,
                values[at]!,
            ),
        );
        const { fields } = await typeOf(type);
        const shared = fields.filter(({ flags }) => (flags & isStatic) !== 0);
        const held =
            shared.length > 0
                ? await jdwp.ask(referenceType.getValues, { type, fields: shared.map(({ field }) => field) })
                : { values: [] };
        const ofPackage = shared.map(({ name, field, signature }, at) =>
            describe({ name, scope: "package", place: { in: "type", type, field, tag: signature[0]! } }, signature, held.values[at]!),
        );
        return Promise.all([...own, ...ofPackage]);
    };

    const parts: ProgramValues["parts"] = async ({ is, object }, from) => {
        if (is === "collection") {
            const { length } = await jdwp.ask(arrays.length, { object });
            const count = Math.min(partsAtOnce, length - from);
            const { values } = count > 0 ? await jdwp.ask(arrays.getValues, { object, from, count }) : { values: [] };
            return Promise.all(
                values.map((value, at) => {
                    const index = from + at;
                    const place: VariablePlace = { in: "array", object, index, tag: value.tag };
                    // PL/SQL counts from 1.
                    return describe({ name: String(index + 1), scope: "part", place }, isPlain(value.tag) ? value.tag : "", value);
                }),
            );
        }
        const { type } = await jdwp.ask(objectReference.referenceType, { object });
        const fields = (await typeOf(type)).fields.filter(({ flags }) => (flags & isStatic) === 0).slice(from, from + partsAtOnce);
        const { values } =
            fields.length > 0
                ? await jdwp.ask(objectReference.getValues, { object, fields: fields.map(({ field }) => field) })
                : { values: [] };
        return Promise.all(
            fields.map(({ name, field, signature }, at) =>
                describe({ name, scope: "part", place: { in: "object", object, field, tag: signature[0]! } }, signature, values[at]!),
            ),
        );
    };

    async function newValue(tag: string, text: string): Promise<Value> {
        if (isPlain(tag)) {
            return plainValue(tag, text);
        }
        return { tag: "s", value: text === "" ? 0n : (await jdwp.ask(program.createString, { text })).object };
    }

    return {
        variables,
        parts,
        async valueOf(frame, path) {
            let known = await variables(frame);
            let found: DebugVariable | undefined;
            for (const [at, step] of path.entries()) {
                const name = step.startsWith('"') ? step.slice(1, -1) : step.toUpperCase();
                found = known.find((one) => (step.startsWith('"') ? one.name : one.name.toUpperCase()) === name);
                const isLast = at === path.length - 1;
                if (!found) {
                    throw new Error(`There is no ${path.slice(0, at + 1).join(".")} here.`);
                }
                if (!isLast) {
                    if (!found.parts) {
                        return { value: null, isText: false };
                    }
                    const next = path[at + 1]!;
                    const index = found.parts.is === "collection" && /^\d+$/.test(next) ? Number(next) - 1 : 0;
                    known = await parts(found.parts, Math.max(0, index));
                }
            }
            if (found?.parts) {
                throw new Error(`${path.join(".")} has parts, which can only be compared one by one.`);
            }
            return { value: found?.value || null, isText: /^N?(?:VAR)?CHAR|CLOB$|^STRING$|^LONG$/i.test(found?.type ?? "") };
        },
        async change({ thread, frame }, place, text) {
            const value = await newValue(place.tag, text);
            switch (place.in) {
                case "frame":
                    await jdwp.ask(stackFrames.setValues, { thread, frame, values: [{ slot: place.slot, value }] });
                    break;
                case "type":
                    await jdwp.ask(classType.setValues, { type: place.type, values: [{ field: place.field, value }] });
                    break;
                case "object":
                    await jdwp.ask(objectReference.setValues, { object: place.object, values: [{ field: place.field, value }] });
                    break;
                case "array":
                    await jdwp.ask(arrays.setValues, { object: place.object, from: place.index, values: [value] });
            }
        },
    };
}
