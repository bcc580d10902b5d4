import { nameInSql } from "../language/sqlNames.ts";
import { StatementError } from "./sessions/backendSession.ts";

/** The server's error numbers for views about its state that the login may not read. */
const refusals = new Set(["262", "297", "300"]);

export const isHiddenState = (error: unknown): boolean => error instanceof StatementError && refusals.has(error.code ?? "");

/** In Azure's small databases and elastic pools, rights in the database aren't enough to see most of the state. */
export const azureStateGrant = (login: string): string =>
    `-- in the database master\nALTER SERVER ROLE ##MS_ServerStateReader## ADD MEMBER ${nameInSql("mssql", login)};`;
