import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell } from "../sessions/engineSession.ts";
import { mssqlUnwritten } from "./mssqlUnwritten.ts";
import { mysqlUnseen } from "./mysqlUnseen.ts";
import { pgsqlUnwritten } from "./pgsqlUnwritten.ts";
import { unseenKinds } from "./unseenKinds.ts";

/** `question` asks for kinds of objects, with their number and the first three names. */
const leftOut =
    (question: string) =>
    async (ask: AskRows): Promise<string[]> => {
        let rows: Cell[][];
        try {
            rows = await ask({ text: question });
        } catch (error) {
            if (!(error instanceof StatementError)) {
                throw error;
            }
            // Everything else can still be copied.
            return [`Other kinds of objects are left out. The server didn't say which: ${error.message}`];
        }
        return rows.map(([what, count, names]) => {
            const more = Number(count) - 3;
            return `${String(what)} are left out: ${String(names)}${more > 0 ? ` and ${more} more` : ""}.`;
        });
    };

const unseenIn =
    (engine: EngineId) =>
    async (ask: AskRows): Promise<string[]> => {
        const hidden = await unseenKinds(engine, ask);
        return hidden.length > 0 ? ["Your login can only see objects on which it has rights. All others are left out."] : [];
    };

const finders: Partial<Record<EngineId, (ask: AskRows) => Promise<string[]>>> = {
    pgsql: leftOut(pgsqlUnwritten),
    mysql: mysqlUnseen,
    mssql: async (ask) => [...(await leftOut(mssqlUnwritten)(ask)), ...(await unseenIn("mssql")(ask))],
    oracle: unseenIn("oracle"),
};

/** Describes the objects of the current database that aren't part of its structure as Pelquin reads it, as sentences. */
export const unwrittenObjects = async (engine: EngineId, ask: AskRows): Promise<string[]> => (await finders[engine]?.(ask)) ?? [];
