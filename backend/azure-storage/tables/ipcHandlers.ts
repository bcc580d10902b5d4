/*
 * Connects the requests about tables with the code that carries them out. Short ones go straight
 * to a port for the account, lasting ones also pass on their signal or progress, and everything
 * about imports comes from `createTableImports`.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import type { StorageTools } from "../storageAreas.ts";
import { exportEntities } from "./exportEntities.ts";
import { checkFile } from "./import/importFile.ts";
import { createTableImports } from "./import/tableImports.ts";
import type { TableRequests } from "./requests.ts";
import { createSdkTablePort } from "./sdkTablePort.ts";
import type { TablePort } from "./tablePort.ts";
import { executeTableWrites } from "./tableWrites.ts";

export { S4_CHANNELS } from "./requests.ts";

export function createS4Handlers({ clients, folder }: Pick<StorageTools, "clients" | "folder">): Handlers<TableRequests> {
    // Imports get this function instead of a port, since the account is known only when one of
    // them runs.
    const tablesOf = (account: string): TablePort => createSdkTablePort(clients, account);
    return {
        create: (account, table) => tablesOf(account).create(table),
        remove: (account, table) => tablesOf(account).remove(table),
        page: {
            // `wanted` holds the filter, the start and the count, in the order in which the port
            // expects them before the signal.
            lasting: ({ signal }, { account, table }, ...wanted) => tablesOf(account).page(table, ...wanted, signal),
        },
        write: {
            lasting: ({ signal, send }, { account, table }, writes) => executeTableWrites(tablesOf(account), table, writes, signal, send),
        },
        exportTo: {
            lasting: (call, { account, table }, filter, file) => exportEntities(tablesOf(account), table, filter, file, call),
        },
        checkFile: { lasting: checkFile },
        ...createTableImports(tablesOf, folder),
    };
}
