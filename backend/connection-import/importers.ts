/*
 * Maps each foreign format to the function that reads it, so that a detected format directly
 * selects its importer.
 */
import { importAddresses } from "./addressImporter.ts";
import type { ConnectionImporter, ForeignFormat } from "./importerContract.ts";
import { importMysqlOptions } from "./mysqlOptionsImporter.ts";
import { importPgpass } from "./pgpassImporter.ts";
import { importPgService } from "./pgServiceImporter.ts";
import { importTnsnames } from "./tnsnamesImporter.ts";

/**
 * A format added to ForeignFormat doesn't compile until it has an entry here. Databases and
 * exported files are handled before this lookup.
 */
export const importers = {
    pgpass: importPgpass,
    pgService: importPgService,
    mysqlOptions: importMysqlOptions,
    tnsnames: importTnsnames,
    addresses: importAddresses,
} as const satisfies Record<ForeignFormat, ConnectionImporter>;
