import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import { mysqlUnseen } from "./mysqlUnseen.ts";
import { pgsqlUnwritten } from "./pgsqlUnwritten.ts";
import { unseenKinds } from "./unseenKinds.ts";

const unseenIn =
    (engine: EngineId) =>
    async (ask: AskRows): Promise<string[]> => {
        const hidden = await unseenKinds(engine, ask);
        return hidden.length > 0 ? ["Your login can only see objects on which it has rights. All others are left out."] : [];
    };

const finders: Partial<Record<EngineId, (ask: AskRows) => Promise<string[]>>> = {
    pgsql: pgsqlUnwritten,
    mysql: mysqlUnseen,
    mssql: unseenIn("mssql"),
    oracle: unseenIn("oracle"),
};

/** Describes the objects of the current database that aren't part of its structure as Pelquin reads it, as sentences. */
export const unwrittenObjects = async (engine: EngineId, ask: AskRows): Promise<string[]> => (await finders[engine]?.(ask)) ?? [];
