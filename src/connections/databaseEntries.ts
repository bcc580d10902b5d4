import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { useMetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { MenuEntries } from "../pieces/menus.tsx";

/** Returns menu entries for the databases on a connection's server, if `listDatabases` has found any. */
export function databaseEntries(
    { id, name }: SavedConnection,
    current: string | undefined,
    choose: (database: string) => void,
): MenuEntries {
    const databases = useMetaInfoStore.getState().lists.get(id);
    return Array.isArray(databases) && databases.length > 0
        ? [
              `Databases of ${name}`,
              ...(databases as string[]).map((database) => ({
                  label: database,
                  isChosen: database === current,
                  run: () => choose(database),
              })),
          ]
        : [];
}
