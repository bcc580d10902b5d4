/*
 * Builds the text of an anonymous PL/SQL block that calls one routine. A function's result and the
 * arguments that return something get variables, while pure inputs are written straight into the
 * call. After the call, the block prints those variables that can be written as text.
 */
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import type { DebuggedRoutine, RoutineArgument, UnitName } from "./ipcTypesSession.ts";

/**
 * The start is enough for most types, so VARCHAR2(32767) matches with its length. LONG must match
 * completely, or LONG RAW would count as text.
 */
const isText = (type: string): boolean => /^N?(?:VAR)?CHAR|^CLOB|^NCLOB|^LONG$/.test(type);

/** Converts an argument as typed by the user to PL/SQL. Plain texts and dates are quoted; anything else is an expression. */
function argumentValue(type = "", typed: string): string {
    // Comes first so that an empty entry is valid for other types, too, where nothing would follow
    // the arrow.
    if (typed === "") {
        return "NULL";
    }
    if (isText(type)) {
        return quotedText("oracle", typed);
    }
    // `2024-05-01` has 10 characters and becomes a DATE literal; with a time after it, a
    // TIMESTAMP. SYSDATE doesn't match and stays an expression.
    if (/^(?:DATE|TIMESTAMP)/.test(type) && /^\d{4}-\d\d-\d\d(?: [\d:.]+(?: [+-][\d:]+)?)?$/.test(typed)) {
        return typed.length > 10 ? `TIMESTAMP '${typed}'` : `DATE '${typed}'`;
    }
    return typed;
}

/**
 * A BOOLEAN can't be joined to a text, hence the CASE. For null neither branch applies, so only
 * the label is printed.
 */
function shown(name: string, type: string): string | undefined {
    if (type === "BOOLEAN") {
        return `CASE WHEN ${name} THEN 'TRUE' WHEN NOT ${name} THEN 'FALSE' END`;
    }
    // Values of other types can't be written as texts.
    return type.includes(".") || type === "SYS_REFCURSOR" ? undefined : name;
}

const variable = ({ name }: RoutineArgument): string => nameInSql("oracle", name);
/** The name of the variable for a function's result, which must differ from all arguments. */
function resultVariable({ arguments: given }: DebuggedRoutine): string {
    let name = "result";
    // PL/SQL ignores the case of unquoted names. With an argument RESULT, the variable becomes
    // `result_`.
    while (given.some((argument) => argument.name.toLowerCase() === name)) {
        name += "_";
    }
    return name;
}

/** Creates the block that calls a routine with values by argument name and prints what it returns. */
export function routineCall(unit: UnitName, routine: DebuggedRoutine, values: Record<string, string>): string {
    const resultName = resultVariable(routine);
    const back = routine.arguments.filter(({ mode }) => mode !== "in");
    const unknown = "/* a type without a name */";
    const declared = [
        ...(routine.returns ? [`  ${resultName} ${routine.returns.type ?? unknown};`] : []),
        ...back.map((argument) => {
            const { name, mode, type = unknown } = argument;
            const value = values[name] ?? "";
            return `  ${variable(argument)} ${type}${mode === "in/out" && value !== "" ? ` := ${argumentValue(type, value)}` : ""};`;
        }),
    ];
    // An optional input left empty is omitted so that its default applies, which an explicit NULL
    // would override. A required one is passed as NULL.
    const given = routine.arguments
        .filter(({ name, mode, isOptional }) => mode !== "in" || !isOptional || (values[name] ?? "") !== "")
        .map((argument) => {
            const { name, mode, type } = argument;
            return `${variable(argument)} => ${mode === "in" ? argumentValue(type, values[name] ?? "") : variable(argument)}`;
        });
    const path = pathInSql("oracle", unit.owner, unit.name, routine.name);
    const call = `${routine.returns ? `${resultName} := ` : ""}${path}${given.length > 0 ? `(\n    ${given.join(",\n    ")})` : ""};`;
    const written = [
        ...(routine.returns ? [{ label: "Result", name: resultName, type: routine.returns.type }] : []),
        ...back.map((argument) => ({ label: argument.name, name: variable(argument), type: argument.type })),
    ].flatMap(({ label, name, type = "." }) => {
        // A missing type was replaced by a dot above, which `shown` rejects, so such a value isn't
        // printed.
        const text = shown(name, type);
        return text === undefined ? [] : [`  dbms_output.put_line(${quotedText("oracle", `${label}: `)} || ${text});`];
    });
    return [...(declared.length > 0 ? ["DECLARE", ...declared] : []), "BEGIN", `  ${call}`, ...written, "END;"].join("\n");
}
