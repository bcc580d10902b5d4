import { textInSql } from "../../../language/sqlTexts.ts";
import type { Statement } from "../../sessions/engineSession.ts";
import type { AgentValues } from "./agentFields.ts";

/** A call of a procedure in `msdb`. */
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

/** The call as shown to users. */
export const callText = (call: AgentCall): string => `EXEC ${written(call, literal)};`;

/**
 * The same call as sent to the server, with its values as parameters. Its only row has the procedure's return value, which is 0 on success.
 */
export const callStatement = (call: AgentCall): Statement => ({
    text: `DECLARE @returned int; EXEC @returned = ${written(call, (_, at) => `@p${at + 1}`)}; SELECT @returned AS returned;`,
    parameters: Object.values(call.values),
});
