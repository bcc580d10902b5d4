import { isIP } from "node:net";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { certificateName } from "../network/tlsOptions.ts";

/**
 * The name to look for in the server's certificate, for drivers that compare it themselves. They would take an IP address for a host name
 * or skip the check, unless it ends with a full stop, which any host name may do.
 */
export function checkedName(connection: SavedConnection): string {
    const name = certificateName(connection);
    return isIP(name) ? `${name}.` : name;
}
