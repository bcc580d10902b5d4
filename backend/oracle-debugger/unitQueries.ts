import { askCatalog, catalogQuery, type AskRows } from "../catalogQuery.ts";
import { pathInSql } from "../../language/sqlNames.ts";
import type { DebuggedRoutine, RoutineArgument, UnitName, UnitSource } from "./ipcTypesSession.ts";

/** Exported for tests, which answer these queries. */
export const unitQueries = {
    units: catalogQuery(
        "owner name",
        `select o.owner, o.object_name from all_objects o where o.owner = sys_context('USERENV', 'CURRENT_SCHEMA')
            and o.object_type in ('PACKAGE BODY', 'PROCEDURE', 'FUNCTION') order by o.object_name`,
    ),
    /** Only the lines that run. The lines of a specification are numbered separately. */
    source: catalogQuery(
        "type text",
        `select s.type, s.text from all_source s where s.owner = :1 and s.name = :2
            and s.type in ('PACKAGE BODY', 'PROCEDURE', 'FUNCTION', 'TYPE BODY', 'TRIGGER') order by s.type, s.line`,
    ),
    /** A program that is itself a routine has no name here. */
    routines: catalogQuery(
        "name id overload",
        `select p.procedure_name, p.subprogram_id, p.overload from all_procedures p where p.owner = :1 and p.object_name = :2
            and (p.procedure_name is not null or p.object_type in ('PROCEDURE', 'FUNCTION')) order by p.subprogram_id`,
    ),
    /** The result of a function has position 0. */
    arguments: catalogQuery(
        "routine position name mode type declared typeOwner typeName typePart isOptional isRow",
        `select a.subprogram_id, a.position, a.argument_name, a.in_out, a.data_type, a.pls_type, a.type_owner, a.type_name, a.type_subname, a.defaulted,
                case when a.data_type = 'PL/SQL RECORD' and a.type_name is not null and a.type_subname is null then (select count(*) from all_objects o
                    where o.owner = a.type_owner and o.object_name = a.type_name and o.object_type in ('TABLE', 'VIEW')) end
            from all_arguments a where a.owner = :1 and nvl(a.package_name, a.object_name) = :2 and a.data_level = 0
            order by a.subprogram_id, a.sequence`,
    ),
};

type Argument = Record<(typeof unitQueries.arguments.columns)[number], string>;

/** Types that need a length in the declaration of a variable, with the maximum. */
const sized = new Map([
    ["VARCHAR2", 32_767],
    ["VARCHAR", 32_767],
    ["RAW", 32_767],
    ["CHAR", 32_767],
    ["NVARCHAR2", 16_383],
    ["NCHAR", 16_383],
]);

function declaredType({ type, declared, typeOwner, typeName, typePart, isRow }: Argument): string | undefined {
    if (typeName !== "") {
        // The row type of a table has the table's name.
        return `${pathInSql("oracle", typeOwner, typeName, typePart)}${isRow === "1" ? "%ROWTYPE" : ""}`;
    }
    if (type === "REF CURSOR") {
        return "SYS_REFCURSOR";
    }
    const length = sized.get(declared);
    return length ? `${declared}(${length})` : declared || undefined;
}

const modes: Partial<Record<string, RoutineArgument["mode"]>> = { OUT: "out", "IN/OUT": "in/out" };

export async function readUnitSource(ask: AskRows, { owner, name }: UnitName): Promise<UnitSource> {
    const of = [owner, name];
    const lines = await askCatalog(ask, unitQueries.source, of);
    const routines = await askCatalog(ask, unitQueries.routines, of);
    const given = await askCatalog(ask, unitQueries.arguments, of);
    // A trigger may have the same name as a package.
    const own = lines.filter(({ type }) => type === lines[0]!.type);
    return {
        text: own.map(({ text }) => (text.endsWith("\n") ? text : `${text}\n`)).join(""),
        routines: routines.map((routine): DebuggedRoutine => {
            const ofRoutine = given.filter((argument) => argument.routine === routine.id);
            const result = ofRoutine.find(({ position }) => position === "0");
            return {
                name: routine.name,
                overload: routine.overload,
                // In old versions, a routine without arguments has a row, too.
                arguments: ofRoutine
                    .filter((argument) => argument.position !== "0" && argument.name !== "")
                    .map((argument) => ({
                        name: argument.name,
                        mode: modes[argument.mode] ?? "in",
                        type: declaredType(argument),
                        isOptional: argument.isOptional === "Y",
                    })),
                ...(result && { returns: { type: declaredType(result) } }),
            };
        }),
    };
}
