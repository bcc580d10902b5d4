import { isIP } from "node:net";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { certificateName } from "../network/tlsOptions.ts";

/**
 * The name in the server's certificate for drivers that compare it themselves. They would mistake an address of digits for
 * a name or pass over it, unless a full stop ends it, as it may end any name.
 */
export function checkedName(connection: SavedConnection): string {
    const name = certificateName(connection);
    return isIP(name) ? `${name}.` : name;
}
