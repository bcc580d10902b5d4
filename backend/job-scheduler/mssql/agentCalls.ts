import { textInSql } from "../../../language/sqlTexts.ts";
import type { Statement } from "../../sessions/engineSession.ts";
import type { AgentValues } from "./agentFields.ts";

/** One call of a procedure in `msdb`. */
export interface AgentCall {
    does: "add" | "change" | "drop";
    procedure: `sp_${string}`;
    values: AgentValues;
}

const literal = (value: string | number): string => (typeof value === "number" ? String(value) : textInSql("mssql", value));

const written = ({ procedure, values }: AgentCall, value: (value: string | number, at: number) => string): string =>
    `msdb.dbo.${procedure} ${Object.entries(values)
        .map(([name, given], at) => `@${name} = ${value(given, at)}`)
        .join(", ")}`;

/** The call as people read it. */
export const callText = (call: AgentCall): string => `EXEC ${written(call, literal)};`;

/** The same call as the server gets it: no value stands in its text. Its only row has what the procedure returned, which is 0 when all is well. */
export const callStatement = (call: AgentCall): Statement => ({
    text: `DECLARE @returned int; EXEC @returned = ${written(call, (_, at) => `@p${at + 1}`)}; SELECT @returned AS returned;`,
    parameters: Object.values(call.values),
});
