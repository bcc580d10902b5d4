import { nameInSql } from "../language/sqlNames.ts";
import { StatementError } from "./sessions/backendSession.ts";

/** The server's error numbers for views about its state that the login may not read. */
const refusals = new Set(["262", "297", "300"]);

export const isHiddenState = (error: unknown): boolean => error instanceof StatementError && refusals.has(error.code ?? "");

/** In Azure's small databases and elastic pools, rights in the database aren't enough to see most of the state. */
export const azureStateGrant = (login: string): string =>
    `-- in the database master\nALTER SERVER ROLE ##MS_ServerStateReader## ADD MEMBER ${nameInSql("mssql", login)};`;

/**
 * Returns an expression that is 1 if the login has this right in the current database, and otherwise 0. HAS_PERMS_BY_NAME would read a database
 * name such as "Shop.Orders" as a path, and return NULL.
 */
export const hasDatabaseRight = (right: string): string =>
    `(SELECT COUNT(*) FROM sys.fn_my_permissions(NULL, 'DATABASE') WHERE permission_name = '${right}')`;
