import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { MenuEntries } from "../pieces/menus.tsx";

/** Returns menu entries for the databases on a connection's server, if `listDatabases` has found any. */
export function databaseEntries(connection: SavedConnection, current: string | undefined, choose: (database: string) => void): MenuEntries {
    const databases = useMetaInfoStore.getState().lists.get(connection.id);
    return Array.isArray(databases) && databases.length > 0
        ? [
              `${connection.engine === "oracle" ? "Schemas" : "Databases"} of ${connection.name}`,
              ...(databases as string[]).map((database) => ({
                  label: database,
                  isChosen: database === current,
                  run: () => choose(database),
              })),
          ]
        : [];
}
